// Which saved conversations belong to a page: those of its site, or of its document.
import type { TaskHistorySummary } from '#shared/turns/history.ts';
import { localPageUrl } from '#shared/web/page-context-url.ts';
import { canonicalSiteHost, canonicalSiteKey } from '#shared/web/site-key.ts';

const OFFICE_DOCUMENT = /^\/(document|spreadsheets|presentation|forms|drawings)(?:\/u\/\d+)?\/d\/([^/]+)/;
const DRIVE_FOLDER = /^\/(?:drive\/(?:u\/\d+\/)?)?folders\/([^/]+)/;
const DRIVE_FILE = /^\/file\/d\/([^/]+)/;

/** Sites with one conversation for each document, and the one path of a document that has many addresses. */
const RESOURCE_PATHS = new Map<string | null, (path: string, url: URL) => string | undefined>([
  [
    'docs.google.com',
    (path) => {
      const [, kind, id] = OFFICE_DOCUMENT.exec(path) ?? [];
      return id && `/${kind}/d/${id}`;
    },
  ],
  [
    'drive.google.com',
    (path, { searchParams }) => {
      const folder = DRIVE_FOLDER.exec(path)?.[1];
      if (folder) return `/folders/${folder}`;
      const opened = path === '/open' ? encodeURIComponent(searchParams.get('id') ?? '') : '';
      const file = DRIVE_FILE.exec(path)?.[1] ?? opened;
      return file && `/file/${file}`;
    },
  ],
]);

type SavedChat = Partial<Pick<TaskHistorySummary, 'browserContext' | 'browserSiteKey' | 'browserDomain'>>;

/** The chat key of a page: pages with the same one share their conversations. Empty for a page that has none. */
export function threadKeyForUrl(address: string): string {
  const file = localPageUrl(address);
  if (file) return file.replace(/#.*/s, '');
  const site = canonicalSiteKey(address) ?? '';
  const resourcePath = RESOURCE_PATHS.get(canonicalSiteHost(address));
  if (!resourcePath) return site;
  const url = new URL(address);
  const path = url.pathname.replace(/\/+$/, '') || '/';
  return site + (resourcePath(path, url) || path);
}

export function belongsToPage({ browserContext, browserSiteKey }: SavedChat, address: string): boolean {
  const key = threadKeyForUrl(browserContext?.url || browserContext?.siteUrl || '') || browserSiteKey;
  return Boolean(key) && key === threadKeyForUrl(address);
}

/**
 * The conversation with which a tab begins that has none of its own. A task is none: it goes on in its own tab, which may
 * be in another window.
 */
export function latestChatOfPage<Chat extends SavedChat & { readonly updatedAt: string }>(
  chats: readonly Chat[],
  address: string,
): Chat | undefined {
  return chats
    .filter(({ browserContext }) => browserContext?.kind !== 'task')
    .filter((chat) => chat.browserSiteKey === canonicalSiteKey(address) && belongsToPage(chat, address))
    .sort((one, other) => other.updatedAt.localeCompare(one.updatedAt, 'en'))[0];
}

/** What the history menu lists beside a page. Older entries know only their domain. */
export function chatsOfPage<Chat extends SavedChat>(chats: readonly Chat[], address: string): Chat[] {
  const host = canonicalSiteHost(address);
  if (RESOURCE_PATHS.has(host)) return chats.filter((chat) => belongsToPage(chat, address));
  return chats.filter(({ browserSiteKey, browserDomain }) =>
    browserSiteKey ? browserSiteKey === canonicalSiteKey(address) : browserDomain === host,
  );
}

export async function loadSiteChats(address: string, signal?: AbortSignal): Promise<TaskHistorySummary[]> {
  const siteKey = encodeURIComponent(canonicalSiteKey(address) ?? '');
  return (await window.OrvanApi.json(`/api/task-history?siteKey=${siteKey}`, { signal })).tasks;
}
