// The words for a site's cookies, stored data and trackers. A count that is missing was not inspected.
import type { CookieCard, CookieSiteState, SiteInsight } from '#shared/privacy/contract.ts';
import { pluralize } from '#shared/text/pluralize.ts';

const DAY_MS = 86_400_000;

export const SITE_STORAGE_KINDS = [
  { key: 'localStorage', label: 'Local storage', units: ['entry', 'entries'], name: 'local storage' },
  { key: 'sessionStorage', label: 'Session storage', units: ['entry', 'entries'], name: 'session storage' },
  { key: 'indexedDb', label: 'IndexedDB', units: ['database', 'databases'], name: 'IndexedDB' },
  { key: 'cacheStorage', label: 'Cache storage', units: ['cache', 'caches'], name: 'cache storage' },
  {
    key: 'serviceWorkers',
    label: 'Service workers',
    units: ['registration', 'registrations'],
    name: 'service workers',
  },
] as const;

export const SITE_DATA_VIEW_TITLES = {
  data: 'Site data & tracking',
  cookies: 'Cookies',
  storage: 'Local & other storage',
  trackers: 'Tracker requests',
} as const;

export const SITE_INSIGHT_ACTIONS: CookieCard['actions'] = [
  { id: 'details', label: 'View details' },
  { id: 'enable', label: 'Enable Cookie Agent', primary: true },
];

type Labels = Readonly<Partial<Record<string, string>>>;
type StorageKind = (typeof SITE_STORAGE_KINDS)[number];
type Counts<Key extends string> = { readonly [Name in Key]?: number | undefined };
type StorageCounts = Counts<StorageKind['key']>;

const TRACKER_CATEGORIES: Labels = {
  analytics: 'Analytics',
  advertising: 'Advertising',
  social: 'Social tracking',
};
const AGENT_ANSWERS: Labels = {
  reject: 'Optional cookies rejected',
  approve: 'Cookies accepted',
  hidden: 'Prompt hidden, nothing clicked',
};
const PROTECTION_DETAILS: Readonly<Record<CookieSiteState | 'unknown', string>> = {
  blocked: 'It protects new requests on this site. Reload to apply it to what this page already loaded.',
  allowed: 'Cookies are allowed on this site, so nothing is blocked here.',
  off: 'Tracking protection is off, so nothing is blocked here.',
  unknown: 'This site’s protection couldn’t be checked.',
};

const isCount = (count: number | undefined): count is number => Number.isInteger(count);
const isPositive = (count: number | undefined): count is number => isCount(count) && count > 0;
const joinWithDots = (parts: readonly (string | false)[]) => parts.filter(Boolean).join(' · ');

export const trackerCategoryLabel = (category: string) => TRACKER_CATEGORIES[category] ?? 'Tracking';
export const cookieRoleLabel = (role: string) =>
  role === 'functional' ? 'Functional' : (TRACKER_CATEGORIES[role] ?? 'Unclassified');
export const cookieAgentAnswerLabel = ({ answer }: { readonly answer: string }) =>
  AGENT_ANSWERS[answer] ?? '';

export function joinWithAnd(items: readonly string[]): string {
  return items.length < 3 ? items.join(' and ') : `${items.slice(0, -1).join(', ')} and ${items.at(-1)}`;
}

export function cookieClassificationSummary(
  counts: Counts<'functional' | 'tracking' | 'unclassified'>,
): string {
  const roles = ['functional', 'tracking', 'unclassified'] as const;
  return joinWithDots(roles.map((role) => isPositive(counts[role]) && `${counts[role]} ${role}`));
}

export function storageCountLabel(storage: StorageCounts, { key, units }: StorageKind): string {
  const count = storage[key];
  return isCount(count) ? pluralize(count, units[0], units[1]) : 'Not inspected';
}

export function otherStorageTotal(storage: StorageCounts): number | undefined {
  const counts = SITE_STORAGE_KINDS.slice(1)
    .map(({ key }) => storage[key])
    .filter(isCount);
  return counts.length > 0 ? counts.reduce((sum, count) => sum + count) : undefined;
}

export function siteDataSummary(privacy: {
  readonly ok: boolean;
  readonly cookies?: Counts<'count'>;
  readonly storage?: StorageCounts;
  readonly trackers?: Counts<'observed'>;
}): string {
  const { ok, cookies, storage, trackers } = privacy;
  if (!ok) return '';
  return joinWithDots([
    isCount(cookies?.count) && pluralize(cookies.count, 'cookie'),
    isCount(storage?.localStorage) && `${storage.localStorage} local storage`,
    isCount(trackers?.observed) && pluralize(trackers.observed, 'tracker'),
  ]);
}

export function trackerRequestSummary({ count = 0, blocked = 0 }: Counts<'count' | 'blocked'>): string {
  const requests = pluralize(count, 'request');
  if (Math.min(blocked, count) === 0) return `${requests} · not blocked`;
  return blocked >= count ? `${requests} · blocked` : `${requests} · ${blocked} blocked`;
}

export function cookieExpiryLabel(expires: number | undefined, now: number): string {
  if (expires === undefined || !Number.isFinite(expires)) return 'Session';
  const days = Math.round((expires - now) / DAY_MS);
  if (days <= 0) return days < 0 ? 'Expired' : 'Expires today';
  if (days < 60) return `Expires in ${pluralize(days, 'day')}`;
  const months = Math.round(days / 30);
  return `Expires in ${months < 24 ? pluralize(months, 'month') : pluralize(Math.round(days / 365), 'year')}`;
}

export function cookieAgentStatus(state: CookieSiteState | undefined): CookieCard {
  const action =
    state === 'blocked' ? { id: 'reload', label: 'Reload page' } : { id: 'details', label: 'View details' };
  return {
    title: 'Cookie Agent is on',
    detail: PROTECTION_DETAILS[state ?? 'unknown'],
    actions: [{ ...action, primary: true }],
  };
}

export function cookieAgentAnnouncement(state: CookieSiteState | undefined): string {
  return state === 'blocked'
    ? 'Cookie Agent is on.'
    : `Cookie Agent is on. ${cookieAgentStatus(state).detail}`;
}

export function siteProtectionNoticeText({
  rejected,
  blocked,
}: {
  readonly rejected: boolean;
  readonly blocked: number;
}): CookieCard | undefined {
  const requests = isPositive(blocked) && pluralize(blocked, 'tracking request');
  if (rejected) {
    const detail = requests
      ? `Cookie Agent also blocked ${requests}`
      : 'Cookie Agent rejected the optional cookie request';
    return { title: 'Optional cookies rejected', detail };
  }
  return requests
    ? { title: 'Tracking requests blocked', detail: `Cookie Agent blocked ${requests} on this page` }
    : undefined;
}

export function siteInsightText({
  kind,
  cookies,
  localStorage,
  trackers,
}: SiteInsight): CookieCard | undefined {
  if (kind === 'tracking') {
    if (!isPositive(trackers)) return undefined;
    const detail = `We observed ${pluralize(trackers, 'request')} to recognized tracking services on this website.`;
    return { title: 'Tracking activity detected', detail };
  }
  const stored = joinWithAnd([
    ...(isPositive(cookies) ? [pluralize(cookies, 'cookie')] : []),
    ...(isPositive(localStorage)
      ? [pluralize(localStorage, 'local storage entry', 'local storage entries')]
      : []),
  ]);
  return stored
    ? { title: 'This site is storing data', detail: `We detected ${stored} on this website.` }
    : undefined;
}
