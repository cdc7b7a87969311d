// The saved apps as this window knows them, and what its tabs tell the runtime about them.
import { createEpoch } from '#shared/epoch.ts';
import {
  gmailAccountEmailFromTitle,
  type SavedApp,
  savedAppAccountForUrl,
  savedAppForUrl,
  savedAppRowId,
  sidebarUtilityOwnsUrl,
} from '#shared/home/contract.ts';
import { createSequence } from '#shared/sequence.ts';
import type { PageListEntry } from '#shared/tabs/pages.ts';
import type { BrowserSituation, SavedAppLaunchRequest } from '../../../contracts/home/sidebar.ts';
import { createObservableStore } from '../../core/observable-store.ts';

export interface Library extends BrowserSituation {
  readonly apps: readonly SavedApp[];
  readonly isLoaded: boolean;
  /** The row that was saved just now. */
  readonly highlightedId: string;
  readonly launch?: (request: SavedAppLaunchRequest) => unknown;
}

export const library = createObservableStore<Library>({
  apps: [],
  isLoaded: false,
  highlightedId: '',
  pages: [],
  currentUrl: '',
  activeAppId: '',
});

const lists = createEpoch();
const id = encodeURIComponent;

export function renderSavedApps(
  apps: readonly SavedApp[],
  highlightedId = library.snapshot().highlightedId,
): void {
  lists.begin();
  library.patch({
    apps: apps.filter(({ url }) => !sidebarUtilityOwnsUrl(url)),
    isLoaded: true,
    highlightedId,
  });
}

/** Loads the saved apps. A list that can't be loaded is no empty list: the last one stays, and the answer is false. */
export async function loadSavedApps(): Promise<boolean> {
  const isLatest = lists.begin();
  const answer = await window.OrvanApi.json('/api/saved-apps').catch(() => null);
  if (answer?.apps && isLatest()) renderSavedApps(answer.apps);
  return Boolean(answer?.apps);
}

/** Saves a site, or one more account of a saved one. Its row lights up. */
export async function createSavedApp(body: {
  url: string;
  title: string;
  faviconUrl?: string;
  accountLabel?: string;
}): Promise<SavedApp> {
  const { app, apps } = await window.OrvanApi.json('/api/saved-apps', { method: 'POST', body });
  renderSavedApps(apps, savedAppRowId(app, savedAppAccountForUrl(app, body.url)));
  return app;
}

export async function removeSavedAppFromRail(appId: string): Promise<void> {
  renderSavedApps((await window.OrvanApi.json(`/api/saved-apps/${id(appId)}`, { method: 'DELETE' })).apps);
}

export async function deleteSavedAppAccount(appId: string, accountId: string): Promise<void> {
  const path = `/api/saved-apps/${id(appId)}/accounts/${id(accountId)}` as const;
  renderSavedApps((await window.OrvanApi.json(path, { method: 'DELETE' })).apps);
}

/** The app and account that a page shows. A private page shows none. */
export function savedPlaceOf(
  { url, incognito }: Pick<PageListEntry, 'url' | 'incognito'>,
  apps = library.snapshot().apps,
) {
  const app = incognito ? null : savedAppForUrl(apps, url);
  return { app, account: app && savedAppAccountForUrl(app, url) };
}

export function savedAppOwnsPage(page: PageListEntry): boolean {
  const isOwned = (url: string) => {
    const { app, account } = savedPlaceOf({ url, incognito: false });
    const isSaved = app !== null && (!app.supportsAccounts || account !== null);
    return sidebarUtilityOwnsUrl(url) || (page.savedAppLaunch === true && isSaved);
  };
  return !page.incognito && (isOwned(page.url) || (page.id.includes('.') && isOwned(`https://${page.id}/`)));
}

/** What was last sent, or is on its way, for each label and each last visit. */
const sent = new Map<string, string>();
const sendInTurn = createSequence();

export async function persistSavedAppPageUrls(pages: readonly PageListEntry[]): Promise<void> {
  // Of two tabs of one account the one used last counts, or each list would send both again.
  const latestLast = pages.toSorted((a, b) => a.lastActivatedAt - b.lastActivatedAt);
  const news = new Map<string, [value: string, request: () => Promise<{ app: SavedApp }>]>();
  for (const page of latestLast) {
    const { app, account } = savedPlaceOf(page);
    if (!app) continue;
    const { url } = page;
    const label = app.serviceKey === 'gmail' && gmailAccountEmailFromTitle(page.title);
    if (account && label && label !== account.label) {
      const path = `/api/saved-apps/${id(app.id)}/accounts/${id(account.id)}/label` as const;
      news.set(`label ${account.id}`, [
        label,
        () => window.OrvanApi.json(path, { method: 'PUT', body: { url, label } }),
      ]);
    }
    if (page.savedAppLaunch)
      news.set(`visit ${account?.id ?? app.id}`, [url, () => putVisit(app, url, account?.id)]);
  }
  for (const [key, [value, request]] of news) {
    if (sent.get(key) === value) continue;
    sent.set(key, value);
    // A label that was refused is refused again; a visit may only have come too early.
    const forget = () => void (key.startsWith('visit') && sent.get(key) === value && sent.delete(key));
    void sendInTurn(request).then(takeApp, forget);
  }
  await sendInTurn(() => {});
}

function putVisit(app: SavedApp, url: string, accountId = '') {
  const path = `/api/saved-apps/${id(app.id)}/last-visited-url` as const;
  return window.OrvanApi.json(path, { method: 'PUT', body: { url, accountId } });
}

/** Makes an app open this page of its site from now on. */
export async function leaveAppAt(app: SavedApp, url: string): Promise<void> {
  takeApp(await sendInTurn(() => putVisit(app, url)));
}

function takeApp({ app }: { readonly app: SavedApp }): void {
  library.patch({ apps: library.snapshot().apps.map((known) => (known.id === app?.id ? app : known)) });
}
