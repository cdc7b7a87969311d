// From the saved apps and a Space to the rows of its sidebar.
import {
  GMAIL_DOMAIN,
  gmailAccountEmailFromTitle,
  isGeneralSpace,
  nativeSpaceId,
  type SavedAccount,
  type SavedApp,
  type Space,
  type SpaceResource,
  savedAppAccountForUrl,
  savedAppProfileNoun,
  savedAppRowId,
  savedAppServiceKeyForUrl,
  slackWorkspaceLabelFromPage,
  spaceResourcesForSavedApp,
  spaceShowsSavedApp,
  spaceWebRowId,
  UNNAMED_ACCOUNT,
  UNNAMED_WORKSPACE,
} from '#shared/home/contract.ts';
import { type PageListEntry, spaceOfPage } from '#shared/tabs/pages.ts';
import { webHost } from '#shared/web/web-url.ts';
import { type SiteIcons, savedAppIconUrls } from '../site-icon.tsx';
import { type Library, savedPlaceOf } from './library.ts';

export interface RailAccount {
  readonly id: string;
  readonly url: string;
  readonly label: string;
  /** Gmail's address, when it is known. */
  readonly detail: string;
}

/** A row of the Apps list: an app, one Gmail account, or a page that a Space holds by its address. */
export interface SavedAppRailItem extends SiteIcons {
  readonly id: string;
  /** Null for a page. */
  readonly app: SavedApp | null;
  /** The id of the app, on the row of a Gmail account. */
  readonly savedAppId?: string;
  readonly accountBadge?: string;
  readonly title: string;
  readonly domain: string;
  readonly url: string;
  readonly accounts: readonly RailAccount[];
  /** The one that the row opens. */
  readonly currentAccount: RailAccount | null;
  /** The one that is on screen, or was visited last. */
  readonly menuCurrentAccountId: string | null;
  readonly profileNoun: string;
  /** What makes a user Space show it. */
  readonly resourceIds: readonly string[];
}

type Sources = Pick<Library, 'apps' | 'pages' | 'currentUrl'>;

const DOMAIN = /^[a-z0-9-]+(?:\.[a-z0-9-]+)+$/;
const CONSUMER_DOMAINS = [GMAIL_DOMAIN, 'googlemail.com'];

export function railItems(sources: Sources, space: Space | null): SavedAppRailItem[] {
  const apps = sources.apps.flatMap((app) => itemsOfApp(app, space, sources));
  const resources = !space || isGeneralSpace(space) ? [] : space.resources;
  return [...apps, ...resources.filter(({ kind }) => kind === 'web').map(itemOfPage)];
}

function itemsOfApp(app: SavedApp, space: Space | null, { pages, currentUrl }: Sources): SavedAppRailItem[] {
  const isShown = (account?: SavedAccount) => !space || spaceShowsSavedApp(space, app, account);
  const accounts = app.accounts.filter(isShown).map((account) => ({
    id: account.id,
    url: account.lastVisitedUrl || account.url,
    ...savedAccountDisplayIdentity(app, account, pages),
  }));
  if (app.supportsAccounts ? accounts.length === 0 : !isShown()) return [];

  const resourcesOf = (account?: SavedAccount) =>
    space ? spaceResourcesForSavedApp(space, app, account) : [];
  const seenUrl = savedAppServiceKeyForUrl(currentUrl) === app.serviceKey ? currentUrl : app.lastVisitedUrl;
  const seenId = seenUrl && savedAppAccountForUrl(app, seenUrl)?.id;
  const seen = accounts.find(({ id }) => id === seenId);
  const item: SavedAppRailItem = {
    id: app.id,
    app,
    title: app.title || app.domain || 'App',
    domain: app.domain,
    url: app.lastVisitedUrl || app.url,
    ...savedAppIconUrls(app),
    accounts,
    currentAccount: resourcesOf().length > 0 ? null : (seen ?? accounts[0] ?? null),
    menuCurrentAccountId: seen?.id ?? null,
    profileNoun: savedAppProfileNoun(app, accounts.length),
    resourceIds: [...new Set([undefined, ...app.accounts].flatMap(resourcesOf))].map(({ id }) => id),
  };
  if (app.serviceKey !== 'gmail') return [item];
  return accounts.map((account) => ({
    ...item,
    id: savedAppRowId(app, account),
    savedAppId: app.id,
    accountBadge: accountBadge(account),
    title: account.detail || (account.label === UNNAMED_ACCOUNT ? item.title : account.label),
    url: account.url,
    accounts: [account],
    currentAccount: account,
    menuCurrentAccountId: null,
  }));
}

function itemOfPage({ id, refId: url, label }: SpaceResource): SavedAppRailItem {
  const domain = webHost(url);
  return {
    id: spaceWebRowId(id),
    app: null,
    title: label || domain || 'App',
    domain,
    url,
    ...savedAppIconUrls({ url }),
    accounts: [],
    currentAccount: null,
    menuCurrentAccountId: null,
    profileNoun: '',
    resourceIds: [id],
  };
}

/** What an account is called: by its open page where that says it, else as it was saved. */
export function savedAccountDisplayIdentity(
  app: SavedApp,
  account: SavedAccount,
  pages: readonly PageListEntry[],
) {
  const { title = '', url = '' } =
    pages.find((page) => savedPlaceOf(page, [app]).account?.id === account.id) ?? {};
  if (app.serviceKey === 'slack') {
    return {
      label: slackWorkspaceLabelFromPage(title, url) || account.label || UNNAMED_WORKSPACE,
      detail: '',
    };
  }
  const email = gmailAccountEmailFromTitle(`${title} ${account.label} ${account.accountKey}`);
  return { label: email.split('@')[1] || account.label || 'Gmail account', detail: email };
}

/** Two letters of a company's domain, which tell Gmail's rows apart in the compact rail. */
function accountBadge({ label }: RailAccount): string {
  const domain = label.toLowerCase();
  return DOMAIN.test(domain) && !CONSUMER_DOMAINS.includes(domain) ? domain.slice(0, 2).toUpperCase() : '';
}

/** Whether a page is of the row's app and, on the row of a Gmail account, of that account. */
export function itemShowsPage(
  item: SavedAppRailItem,
  page: Pick<PageListEntry, 'url' | 'incognito'>,
): boolean {
  const { app, account } = savedPlaceOf(page, item.app ? [item.app] : []);
  return app !== null && (!item.savedAppId || account?.id === item.currentAccount?.id);
}

/** The tab of this Space that shows the app, or the account, already. Of several, the one used last. */
export function findOpenSavedAppPage(
  pages: readonly PageListEntry[],
  space: Space | null,
  app: SavedApp,
  accountId: string,
) {
  function qualifies(page: PageListEntry): boolean {
    const wasLaunched = page.savedAppLaunch === true && page.savedAppId === app.id;
    const shown = savedPlaceOf(page, [app]);
    if (!accountId) return wasLaunched || shown.app !== null;
    if (shown.account) return shown.account.id === accountId;
    const onlyId = app.accounts.length === 1 && app.accounts[0]?.id;
    return wasLaunched && (page.savedAppAccountId || onlyId) === accountId;
  }
  return pages
    .filter((page) => (page.savedAppLaunch || page.minimized) && !page.incognito)
    .filter((page) => spaceOfPage(page) === (space && nativeSpaceId(space)) && qualifies(page))
    .sort((a, b) => b.lastActivatedAt - a.lastActivatedAt)[0];
}
