import { withoutLostSecrets } from '#common/storage/told-secrets.ts';
import type { Found } from '#common/storage/versioned-store.ts';
import { type BrowserImportSummary, CHROME_IMPORT_LIMITS } from '#shared/browser-import/contract.ts';
import { hasRepeats, listOf } from '#shared/checks.ts';
import { errorCode } from '#shared/coded-error.ts';
import {
  GMAIL_HOST,
  normalizeDomain,
  type SavedAccount,
  type SavedApp,
  savedAccountIdentity,
} from '#shared/home/contract.ts';
import { isWithinDomain } from '#shared/web/web-url.ts';
import { type ProductPolicy, policyUnavailable } from '../hosted/policy/product-policy.ts';
import type { BodyOf } from '../runtime/body-readers.ts';
import {
  isLocalAddress,
  normalizeSavedAccountLabel,
  normalizeSavedAccountUrl,
  normalizeSavedApp,
  readStoredApps,
  type Site,
  siteOrNull,
} from './saved-site.ts';
import {
  type Draft,
  firstOfEach,
  now,
  openStore,
  refuse,
  storedTime,
  takeOut,
  timedId,
  trimmed,
} from './store.ts';

interface Library {
  apps: Draft<SavedApp>[];
  appOrder: string[];
  /** Keeps a removed app away through later imports. */
  removedServices: string[];
  chromeSeededAt: string | null;
  /** The import's `rankingRecoveredAt` when the apps were seeded. */
  chromeRankingRecoveredAt: string | null;
}

type Ranking = Pick<BrowserImportSummary, 'topDomains' | 'rankingPending' | 'rankingRecoveredAt'>;

export type SavedAppLibrary = ReturnType<typeof createSavedAppLibrary>;

const SIGN_IN_HOST = /^(?:accounts|login|auth|oauth|signin)\./;
const USER_CONTENT_DOMAIN = 'googleusercontent.com';

/** The sites that the user keeps as apps: saved by hand, or seeded from what another browser visited most. */
export function createSavedAppLibrary(
  rootDir: string,
  productPolicy: Pick<ProductPolicy, 'requireFeatureProductPolicy'>,
) {
  const store = openStore(rootDir, 'saved-apps.local.json', {
    version: 6,
    holds: 'apps',
    keepsCopy: true,
    secretsIn: 'addresses',
    createDefault: () => readLibrary({}),
    migrate: readLibrary,
  });

  /** A change that may add or remove apps. */
  function changeApps<Result>(edit: (library: Library) => Result): Promise<Result> {
    return store.change((library) => {
      const result = edit(library);
      library.appOrder = orderedSavedApps(library).map(({ id }) => id);
      return result;
    });
  }

  const listSavedApps = async (): Promise<SavedApp[]> => orderedSavedApps(await store.read());

  async function saveApp(input: BodyOf<'POST /api/saved-apps'>): Promise<SavedApp> {
    const site = normalizeSavedApp(input, 'manual');
    const label = normalizeSavedAccountLabel(input.accountLabel, site.serviceKey);
    return changeApps(({ apps }) => {
      const known = apps.find(({ serviceKey }) => serviceKey === site.serviceKey);
      if (known?.supportsAccounts) return mergeSavedAccount(known, site, label);
      if (known) return Object.assign(known, site, { updatedAt: now() });
      const app = createSavedApp(site, label);
      apps.push(app);
      return app;
    });
  }

  /**
   * Puts the apps into another order. A Space shows only some of them, so the ids trade the places that they
   * hold.
   */
  function reorderSavedApps(orderedIds: unknown): Promise<SavedApp[]> {
    const ids = filledTexts(orderedIds);
    return store.change((library) => {
      const order = orderedSavedApps(library).map(({ id }) => id);
      if (ids.length === 0 || hasRepeats(ids) || !ids.every((id) => order.includes(id))) {
        refuse('Saved app order must include one or more existing apps exactly once.');
      }
      const waiting = [...ids];
      library.appOrder = order.map((id) => (ids.includes(id) ? waiting.shift()! : id));
      return orderedSavedApps(library);
    });
  }

  function updateSavedAppLastVisitedUrl(
    appId: string,
    input: BodyOf<'PUT /api/saved-apps/:id/last-visited-url'>,
  ): Promise<SavedApp> {
    return store.change((library) => {
      const app = findApp(library, appId);
      const url = normalizeSavedAccountUrl(input.url, app.serviceKey);
      if (!url) refuse('The last visited URL must belong to the saved app.');
      const visit = { lastVisitedUrl: url, lastVisitedAt: now() };
      if (trimmed(input.accountId)) {
        const account = findAccount(app, trimmed(input.accountId));
        const ownsEveryPage = account === app.accounts[0] && account.accountKey === 'default';
        if (!ownsEveryPage && !isPageOf(app, account, url)) {
          refuse('The last visited URL belongs to a different saved account.');
        }
        Object.assign(account, visit);
      }
      return Object.assign(app, visit, { updatedAt: now() });
    });
  }

  function updateSavedAppAccountLabel(
    appId: string,
    accountId: string,
    input: BodyOf<'PUT /api/saved-apps/*'>,
  ): Promise<SavedApp> {
    return store.change((library) => {
      const app = findApp(library, appId);
      const account = findAccount(app, accountId);
      const url = normalizeSavedAccountUrl(input.url, app.serviceKey);
      if (!url || !isPageOf(app, account, url)) refuse('The page must belong to the saved account.');
      account.label =
        normalizeSavedAccountLabel(input.label, app.serviceKey) ||
        refuse('A valid account label is required.');
      account.updatedAt = now();
      return Object.assign(app, { updatedAt: now() });
    });
  }

  const removeSavedApp = (id: string): Promise<SavedApp> =>
    changeApps((library) => removeApp(library, findApp(library, id)));

  function removeSavedAppAccount(appId: string, accountId: string) {
    return changeApps((library) => {
      if (!appId.trim() || !accountId.trim()) refuse('A saved app and account ID are required.');
      const app = findApp(library, appId);
      const removedAccount = takeOut(app.accounts, findAccount(app, accountId.trim()));
      const [first] = app.accounts;
      if (!first) return { app: null, removedApp: removeApp(library, app), removedAccount };
      return {
        app: Object.assign(app, { url: first.url, updatedAt: now() }),
        removedApp: null,
        removedAccount,
      };
    });
  }

  function pinnedAppCount(limit: number): number {
    const { onboarding } = productPolicy.requireFeatureProductPolicy('chromeImport');
    if (!onboarding) throw policyUnavailable('Refresh Chrome onboarding settings and try again.');
    return Math.min(onboarding.pinnedApps, CHROME_IMPORT_LIMITS.pinnedApps, limit);
  }

  /** Adds what is missing of the best sites. Every app stays: the person may use it, or have it in a folder. */
  async function seedSavedAppsFromChrome(
    ranking: Ranking,
    limit = Number.POSITIVE_INFINITY,
  ): Promise<SavedApp[]> {
    const count = pinnedAppCount(limit);
    if (count <= 0) return listSavedApps();
    return changeApps((library) => {
      const { apps, removedServices } = library;
      const manual = apps.filter(({ source }) => source === 'manual');
      const unwanted = new Set([...manual.map(({ serviceKey }) => serviceKey), ...removedServices]);
      const best = appSites(ranking).filter(({ serviceKey }) => !unwanted.has(serviceKey));
      const known = new Set(apps.map(({ serviceKey }) => serviceKey));
      const missing = best.slice(0, count).filter(({ serviceKey }) => !known.has(serviceKey));
      apps.push(...missing.map((site) => createSavedApp(site)));
      library.chromeSeededAt = now();
      library.chromeRankingRecoveredAt = ranking.rankingRecoveredAt ?? null;
      return orderedSavedApps(library);
    });
  }

  /** Lists the apps, and seeds them first when that was never done for this ranking. */
  async function ensureSavedAppsFromChrome(ranking: Ranking | null, limit?: number): Promise<SavedApp[]> {
    const library = await store.read();
    const recoveredAt = ranking?.rankingRecoveredAt;
    const isSeeded =
      library.chromeSeededAt && (!recoveredAt || recoveredAt === library.chromeRankingRecoveredAt);
    if (!ranking || ranking.rankingPending || isSeeded) return orderedSavedApps(library);
    return seedSavedAppsFromChrome(ranking, limit).catch((error) => {
      if (errorCode(error) !== 'PRODUCT_POLICY_UNAVAILABLE') throw error;
      return orderedSavedApps(library);
    });
  }

  return Object.freeze({
    listSavedApps,
    saveApp,
    reorderSavedApps,
    updateSavedAppLastVisitedUrl,
    updateSavedAppAccountLabel,
    removeSavedApp,
    removeSavedAppAccount,
    seedSavedAppsFromChrome,
    ensureSavedAppsFromChrome,
  });
}

function readLibrary(stored: Found<Library>): Library {
  return {
    apps: readStoredApps(stored.apps),
    appOrder: filledTexts(stored.appOrder),
    removedServices: filledTexts(stored.removedServices),
    chromeSeededAt: storedTime(stored.chromeSeededAt) ?? null,
    chromeRankingRecoveredAt: storedTime(stored.chromeRankingRecoveredAt) ?? null,
  };
}

function filledTexts(list: unknown): string[] {
  return listOf(list).flatMap((entry) => trimmed(entry) || []);
}

function orderedSavedApps({ apps, appOrder }: Library): SavedApp[] {
  const byId = new Map(apps.map((app) => [app.id, app]));
  return withoutLostSecrets([...new Set([...appOrder.flatMap((id) => byId.get(id) ?? []), ...apps])]);
}

function removeApp({ apps, removedServices }: Library, app: Draft<SavedApp>): SavedApp {
  if (!removedServices.includes(app.serviceKey)) removedServices.push(app.serviceKey);
  return takeOut(apps, app);
}

function findApp({ apps }: Library, appId: string): Draft<SavedApp> {
  const id = appId.trim() || refuse('A saved app ID is required.');
  return apps.find((app) => app.id === id) ?? refuse('Saved app was not found.');
}

function findAccount({ accounts }: Draft<SavedApp>, id: string): Draft<SavedAccount> {
  return accounts.find((account) => account.id === id) ?? refuse('Saved app account was not found.');
}

/**
 * Whether a page is that of an account. Gmail's first slot is the one that an address without a slot opens.
 */
function isPageOf(app: SavedApp, account: SavedAccount, url: string): boolean {
  const { accountKey } = savedAccountIdentity(app.serviceKey, url);
  return accountKey === account.accountKey || (accountKey === 'slot:0' && account.accountKey === 'default');
}

function createSavedApp(site: Site, accountLabel = ''): Draft<SavedApp> {
  const accounts = site.supportsAccounts ? [createSavedAccount(site, accountLabel)] : [];
  const anchor = site.serviceKey === 'gmail' && { railAnchorAccountId: accounts[0]!.id };
  const createdAt = now();
  return { id: timedId('app', 6), ...site, accounts, ...anchor, createdAt, updatedAt: createdAt };
}

function createSavedAccount({ serviceKey, url }: Site, givenLabel: string): SavedAccount {
  const { accountKey, label } = savedAccountIdentity(serviceKey, url);
  const createdAt = now();
  return {
    id: timedId('account', 6),
    accountKey,
    label: givenLabel || label,
    url,
    createdAt,
    updatedAt: createdAt,
  };
}

function mergeSavedAccount(app: Draft<SavedApp>, site: Site, givenLabel: string): SavedApp {
  const candidate = createSavedAccount(site, givenLabel);
  const { accountKey, label, url, updatedAt } = candidate;
  // An only account that was saved from an address naming none turns out to be this one, or Gmail's first.
  const placeholder = app.accounts.length === 1 && app.accounts.find((only) => only.accountKey === 'default');
  if (placeholder && /^slot:[1-9]\d*$/.test(accountKey)) {
    const inbox = `https://${GMAIL_HOST}/mail/#inbox`;
    Object.assign(placeholder, { accountKey: 'slot:0', label: 'Account 1', url: inbox, updatedAt });
    app.accounts.push(candidate);
  } else {
    const target = placeholder || app.accounts.find((account) => account.accountKey === accountKey);
    if (target) Object.assign(target, { accountKey, label, url, updatedAt });
    else app.accounts.push(candidate);
  }
  app.accounts.sort((a, b) => slotNumber(a) - slotNumber(b));
  const faviconUrl = site.faviconUrl || app.faviconUrl;
  return Object.assign(app, site, { url: app.accounts[0]!.url, faviconUrl, updatedAt });
}

/** The slot of an account. Those without one come last. */
function slotNumber({ accountKey }: SavedAccount): number {
  return Number(/^slot:(\d+)$/.exec(accountKey)?.[1] ?? Number.MAX_SAFE_INTEGER);
}

/** The ranked domains that can be apps, one for each service. */
function appSites({ topDomains }: Ranking): Site[] {
  const sites = topDomains.flatMap(({ domain: host, title, url: visited }) => {
    const domain = normalizeDomain(host);
    if (isLocalAddress(domain) || SIGN_IN_HOST.test(domain) || isWithinDomain(domain, USER_CONTENT_DOMAIN))
      return [];
    const { protocol, pathname, port } = URL.parse(visited) ?? {};
    const url = `${protocol === 'http:' ? 'http' : 'https'}://${domain}${port ? `:${port}` : ''}/`;
    // Other pages are called like a mail or an issue, and not like their site.
    const siteTitle = pathname === '/' ? title : '';
    return siteOrNull({ url, title: siteTitle, faviconUrl: `${url}favicon.ico` }, 'chrome_import') ?? [];
  });
  const apps = firstOfEach(sites, ({ serviceKey }) => serviceKey);
  // The hosts of one site share its name, and nobody could tell them apart.
  const isShared = (name: string) => apps.filter(({ title }) => title === name).length > 1;
  return apps.map((app) => (isShared(app.title) ? { ...app, title: app.domain } : app));
}
