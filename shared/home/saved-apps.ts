// Saved apps: their records, and the rules by which an address belongs to an app and to one of its accounts.
import { isWithinDomain, parseWebUrl } from '../web/web-url.ts';

/** A site that the user keeps in the sidebar. One app stands for one service. */
export interface SavedApp {
  readonly id: string;
  readonly title: string;
  /** For an app with accounts, the address of the first. */
  readonly url: string;
  readonly domain: string;
  /** "gmail", "slack", or "domain:" and the host. No two apps share one. */
  readonly serviceKey: string;
  readonly profileKind: 'account' | 'workspace' | '';
  readonly supportsAccounts: boolean;
  readonly faviconUrl: string;
  readonly source: 'manual' | 'chrome_import';
  readonly accounts: readonly SavedAccount[];
  /** Gmail only: the account whose row in the sidebar carries the app's own id. */
  readonly railAnchorAccountId?: string;
  readonly lastVisitedUrl?: string;
  readonly lastVisitedAt?: string;
  readonly createdAt?: string;
  readonly updatedAt?: string;
}

/** One signed-in Gmail account or Slack workspace. */
export interface SavedAccount {
  readonly id: string;
  readonly accountKey: string;
  readonly label: string;
  readonly url: string;
  readonly lastVisitedUrl?: string;
  readonly lastVisitedAt?: string;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export const GMAIL_HOST = 'mail.google.com';
export const GMAIL_DOMAIN = 'gmail.com';
export const UNNAMED_WORKSPACE = 'Slack workspace';
export const UNNAMED_ACCOUNT = 'Default account';
const SLACK_DOMAIN = 'slack.com';
const SLACK_CLIENT_HOST = 'app.slack.com';

/** A host as apps are told apart by it: in lower case, without `www.` and a dot at its end. */
export function normalizeDomain(host: string): string {
  return host
    .trim()
    .toLowerCase()
    .replace(/^www\./, '')
    .replace(/\.$/, '');
}

export function serviceKeyForDomain(domain: string): string {
  if (domain === GMAIL_HOST || domain === GMAIL_DOMAIN) return 'gmail';
  return isWithinDomain(domain, SLACK_DOMAIN) ? 'slack' : `domain:${domain}`;
}

/** The `serviceKey` of the app that an address belongs to; empty for what is no web address. */
export function savedAppServiceKeyForUrl(value: unknown): string {
  const url = parseWebUrl(value);
  return url ? serviceKeyForDomain(normalizeDomain(url.hostname)) : '';
}

export interface AccountIdentity {
  readonly accountKey: string;
  readonly label: string;
}

const DEFAULT_ACCOUNT: AccountIdentity = { accountKey: 'default', label: UNNAMED_ACCOUNT };

/** The account or workspace that an address of Gmail or Slack is in. */
export function savedAccountIdentity(serviceKey: string, value: unknown): AccountIdentity {
  const url = parseWebUrl(value);
  if (!url) return DEFAULT_ACCOUNT;
  try {
    return serviceKey === 'slack' ? workspaceIdentity(url) : gmailIdentity(url);
  } catch {
    // The path has a stray percent sign.
    return DEFAULT_ACCOUNT;
  }
}

/** The workspace that a host of Slack names, else the empty text. */
export function slackSubdomain(url: URL): string {
  const host = normalizeDomain(url.hostname);
  const suffix = `.${SLACK_DOMAIN}`;
  return host.endsWith(suffix) && host !== SLACK_CLIENT_HOST ? host.slice(0, -suffix.length) : '';
}

function workspaceIdentity(url: URL): AccountIdentity {
  const id = segmentOf(url, /^\/client\/([^/]+)/i).toLowerCase();
  if (id) return { accountKey: `workspace:${id}`, label: UNNAMED_WORKSPACE };
  const name = slackSubdomain(url);
  return { accountKey: name ? `workspace:${name}` : 'default', label: name || UNNAMED_WORKSPACE };
}

function gmailIdentity(url: URL): AccountIdentity {
  const token = segmentOf(url, /^\/mail\/u\/([^/]+)/i);
  if (!token) return DEFAULT_ACCOUNT;
  if (/^\d+$/.test(token)) return { accountKey: `slot:${token}`, label: `Account ${Number(token) + 1}` };
  return {
    accountKey: `${token.includes('@') ? 'identity' : 'account'}:${token.toLowerCase()}`,
    label: token,
  };
}

function segmentOf(url: URL, pattern: RegExp): string {
  return decodeURIComponent(pattern.exec(url.pathname)?.[1] ?? '').trim();
}

export function savedAppForUrl(apps: readonly SavedApp[], url: unknown): SavedApp | null {
  const serviceKey = savedAppServiceKeyForUrl(url);
  return apps.find((app) => app.serviceKey === serviceKey) ?? null;
}

/** The saved account that an address of this app is in. One that names no account is in the first. */
export function savedAppAccountForUrl(app: SavedApp, url: unknown): SavedAccount | null {
  const { accountKey } = savedAccountIdentity(app.serviceKey, url);
  const withKey = (key: string) => app.accounts.find((account) => account.accountKey === key);
  if (accountKey === 'default') return app.accounts[0] ?? null;
  return withKey(accountKey) ?? (accountKey === 'slot:0' ? withKey('default') : null) ?? null;
}

/** The id under which the sidebar lists, files and orders an app or one of its Gmail accounts. */
export function savedAppRowId(app: SavedApp, account?: Pick<SavedAccount, 'id'> | null): string {
  const anchorId = app.railAnchorAccountId || app.accounts[0]?.id;
  return app.serviceKey === 'gmail' && account && account.id !== anchorId ? account.id : app.id;
}

const UTILITY_HOSTS = ['music.youtube.com', 'open.spotify.com', 'calendar.google.com'];

/**
 * Whether an address belongs to a music player or the calendar. These have a row of their own in the sidebar, and so
 * are listed as no app.
 */
export function sidebarUtilityOwnsUrl(value: unknown): boolean {
  return UTILITY_HOSTS.includes(normalizeDomain(parseWebUrl(value)?.hostname ?? ''));
}

/** Whether an app or one of its accounts lies on this host or below it. */
export function savedAppMatchesHost(apps: readonly SavedApp[], host: string): boolean {
  const places = apps.flatMap((app) => [app, ...app.accounts]);
  return places.some(({ url }) => isWithinDomain(parseWebUrl(url)?.hostname ?? '', host));
}

export function gmailAccountEmailFromTitle(text: string): string {
  return /[a-z0-9._%+-]+@[a-z0-9-]+(?:\.[a-z0-9-]+)+/i.exec(text)?.[0].toLowerCase() ?? '';
}

/** What a Slack workspace is called: by its host, or by a title like "general | Acme Slack | Slack". */
export function slackWorkspaceLabelFromPage(title: string, address: string): string {
  const url = parseWebUrl(address);
  const parts = title.split('|').flatMap((part) => part.trim() || []);
  while (parts.at(-1)?.toLowerCase() === 'slack') parts.pop();
  return (
    (url && slackSubdomain(url)) ||
    (parts
      .slice(1)
      .at(-1)
      ?.replace(/ slack$/i, '') ??
      '')
  );
}

/** What a page says its account is called; empty for a site without accounts. */
export function savedAppProfileLabelForPage(url: string, title: string): string {
  const serviceKey = savedAppServiceKeyForUrl(url);
  if (serviceKey === 'gmail') return gmailAccountEmailFromTitle(title);
  return serviceKey === 'slack' ? slackWorkspaceLabelFromPage(title, url) : '';
}

export function savedAppProfileNoun({ profileKind }: Pick<SavedApp, 'profileKind'>, count = 2): string {
  return `${profileKind === 'workspace' ? 'workspace' : 'account'}${count === 1 ? '' : 's'}`;
}
