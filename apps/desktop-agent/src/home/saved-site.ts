// From an address, or from what a file holds, to the records of a saved app.

import { isIP } from 'node:net';
import { withoutMarks } from '#common/storage/told-secrets.ts';
import {
  type EveryMember,
  type JsonRecord,
  listOf,
  membersOf,
  textOf,
  type Unread,
  type UnreadMembers,
  withoutAbsent,
} from '#shared/checks.ts';
import {
  normalizeDomain,
  type SavedAccount,
  type SavedApp,
  savedAccountIdentity,
  savedAppServiceKeyForUrl,
  serviceKeyForDomain,
} from '#shared/home/contract.ts';
import { oneLine } from '#shared/text/one-line.ts';
import { registrableSite } from '#shared/web/registrable-site.ts';
import { LONGEST_ADDRESS, parseWebUrlWithoutLogin } from '#shared/web/web-url.ts';
import { type Draft, derivedId, firstOfEach, now, refuse, storedTime, trimmed } from './store.ts';

/** What an app takes from its address. */
export type Site = Omit<
  SavedApp,
  'id' | 'accounts' | 'railAnchorAccountId' | 'lastVisitedUrl' | 'lastVisitedAt' | 'createdAt' | 'updatedAt'
>;

const LONGEST_LABEL = 120;
const SERVICES_WITH_ACCOUNTS = new Map<string, Pick<Site, 'title' | 'profileKind'>>([
  ['gmail', { title: 'Gmail', profileKind: 'account' }],
  ['slack', { title: 'Slack', profileKind: 'workspace' }],
]);
const EMAIL_OR_DOMAIN =
  /^(?:[a-z0-9._%+-]+@[a-z0-9-]+(?:\.[a-z0-9-]+)+|[a-z0-9](?:[a-z0-9-]{0,62}\.)+[a-z]{2,63})$/;
const WORKSPACE_NAME = /^[\p{L}\p{N}][\p{L}\p{N} ._'&()-]*$/u;

/** What names a site and says how it looks, still to be checked. */
type NamedSite = UnreadMembers<Pick<SavedApp, 'url' | 'title' | 'faviconUrl'>>;

/** Refuses an address that can be no app. */
export function normalizeSavedApp(input: NamedSite, source: Site['source']): Site {
  const url = parseWebUrlWithoutLogin(input.url) ?? refuse('Saved apps must use a valid URL.');
  const domain = normalizeDomain(url.hostname);
  if (!domain.includes('.')) refuse('A valid app URL is required.');
  if (isTooLong(url.href)) refuse('That address is too long to save.');
  const serviceKey = serviceKeyForDomain(domain);
  const service = SERVICES_WITH_ACCOUNTS.get(serviceKey);
  return {
    title: service?.title ?? appDisplayTitle(domain, input.title),
    url: url.href,
    domain,
    serviceKey,
    profileKind: service?.profileKind ?? '',
    supportsAccounts: service !== undefined,
    faviconUrl: keptAddress(input.faviconUrl),
    source,
  };
}

export function siteOrNull(input: NamedSite, source: Site['source']): Site | null {
  try {
    return normalizeSavedApp(input, source);
  } catch {
    return null;
  }
}

export function isLocalAddress(host: string): boolean {
  return /^(?:localhost|\[?::1\]?|0\.0\.0\.0|127(?:\.\d{1,3}){3})$/.test(host);
}

function appDisplayTitle(domain: string, title: unknown): string {
  return oneLine(title, LONGEST_LABEL) || (isLocalAddress(domain) ? 'Local site' : domainTitle(domain));
}

/** The name under which the site is registered, whatever ends it: "Shop" for `www.shop.co.uk`. */
function domainTitle(domain: string): string {
  if (isIP(domain)) return domain;
  const [name = domain] = registrableSite(domain).split('.', 1);
  const capitalized = (piece: string) =>
    piece.length <= 3 ? piece.toUpperCase() : piece.charAt(0).toUpperCase() + piece.slice(1);
  const pieces = name.split(/[-_]+/).filter(Boolean);
  return pieces.map(capitalized).join(' ') || 'App';
}

function keptAddress(value: unknown): string {
  const address = parseWebUrlWithoutLogin(value)?.href ?? '';
  return isTooLong(address) ? '' : address;
}

/** Whether an address is too long. In the file marks may stand for shorter secrets. */
const isTooLong = (address: string) => withoutMarks(address).length > LONGEST_ADDRESS;

/** The address when it is one of this service, else the empty text. */
export function normalizeSavedAccountUrl(value: unknown, serviceKey: string): string {
  return savedAppServiceKeyForUrl(value) === serviceKey ? keptAddress(value) : '';
}

/** The label when it can be one of this service, else the empty text. */
export function normalizeSavedAccountLabel(value: unknown, serviceKey: string): string {
  const label = trimmed(value).replace(/^@/, '');
  if (label.length > LONGEST_LABEL) return '';
  if (serviceKey !== 'gmail') return WORKSPACE_NAME.test(label) ? label : '';
  return EMAIL_OR_DOMAIN.test(label.toLowerCase()) ? label.toLowerCase() : '';
}

/** The apps of a file, one for each service. What can be no app is left out. */
export function readStoredApps(stored: unknown): Draft<SavedApp>[] {
  const apps = new Map<string, Draft<SavedApp>>();
  for (const app of listOf(stored).flatMap(
    (entry) => readStoredApp(membersOf(entry as Unread<SavedApp>)) ?? [],
  )) {
    const earlier = apps.get(app.serviceKey);
    if (earlier) earlier.accounts = distinctAccounts([...earlier.accounts, ...app.accounts]);
    else apps.set(app.serviceKey, app);
  }
  return [...apps.values()];
}

function readStoredApp(stored: UnreadMembers<SavedApp>): Draft<SavedApp> | null {
  const site = siteOrNull(stored, stored.source === 'chrome_import' ? 'chrome_import' : 'manual');
  if (!stored.id || !site) return null;
  const accounts = site.supportsAccounts ? readStoredAccounts(stored, site.serviceKey) : [];
  const anchorId = textOf(stored.railAnchorAccountId || accounts[0]?.id);
  return withoutAbsent({
    id: textOf(stored.id),
    ...site,
    accounts,
    railAnchorAccountId: site.serviceKey === 'gmail' ? anchorId : undefined,
    ...lastVisit(stored, site.serviceKey),
    createdAt: storedTime(stored.createdAt),
    updatedAt: storedTime(stored.updatedAt),
  } satisfies EveryMember<SavedApp>);
}

function readStoredAccounts(app: JsonRecord, serviceKey: string): SavedAccount[] {
  const listed = listOf(app.accounts).map(membersOf);
  const accounts = (listed.length > 0 ? listed : [{} as JsonRecord]).flatMap((stored) => {
    const url = normalizeSavedAccountUrl(stored.url || app.url, serviceKey);
    if (!url) return [];
    const identity = savedAccountIdentity(serviceKey, url);
    const accountKey = textOf(stored.accountKey) || identity.accountKey;
    return withoutAbsent({
      // Reading writes nothing, so the next read must come to the same id.
      id: textOf(stored.id) || derivedId('account', `${app.id} ${accountKey}`),
      accountKey,
      label: trimmed(stored.label, LONGEST_LABEL) || identity.label,
      url,
      ...lastVisit(stored, serviceKey),
      createdAt: storedTime(stored.createdAt || app.createdAt) ?? now(),
      updatedAt: storedTime(stored.updatedAt || app.updatedAt || app.createdAt) ?? now(),
    } satisfies EveryMember<SavedAccount>);
  });
  return distinctAccounts(accounts);
}

const distinctAccounts = (accounts: SavedAccount[]) => firstOfEach(accounts, ({ accountKey }) => accountKey);

function lastVisit(stored: JsonRecord, serviceKey: string) {
  return {
    lastVisitedUrl: normalizeSavedAccountUrl(stored.lastVisitedUrl, serviceKey) || undefined,
    lastVisitedAt: storedTime(stored.lastVisitedAt),
  };
}
