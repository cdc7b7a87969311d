// The words for a site's cookies, stored data and trackers. A count that is missing was not inspected.
import type {
  CookieCard,
  CookieSiteState,
  SiteDataClearing,
  SiteInsight,
  SitePrivacyReport,
  StorageCounts,
} from '#shared/privacy/contract.ts';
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

type Labels = Readonly<Partial<Record<string, string>>>;
type StorageKind = (typeof SITE_STORAGE_KINDS)[number];
type Count = number | null | undefined;
type Counts<Key extends string> = { readonly [Name in Key]?: Count };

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
/**
 * The state after the agent was turned on; `unknown` when the host doesn't tell, `unanswered` while it may ask no
 * model.
 */
export type AgentSite = CookieSiteState | 'unknown' | 'unanswered';

const PROTECTION_DETAILS: Readonly<Record<AgentSite, string>> = {
  blocked: 'It protects new requests on this site. Reload to apply it to what this page already loaded.',
  allowed: 'Cookies are allowed on this site, so nothing is blocked here.',
  off: 'Tracking protection is off, so nothing is blocked here.',
  unknown: 'This site’s protection couldn’t be checked.',
  unanswered: 'Cookies are blocked, but banners stay: allow answers to them in Preferences, under Agents.',
};

const isCount = (count: Count): count is number => Number.isInteger(count);
const isPositive = (count: Count): count is number => isCount(count) && count > 0;
const joinWithDots = (parts: readonly (string | false)[]) => parts.filter(Boolean).join(' · ');

export const trackerCategoryLabel = (category: string) => TRACKER_CATEGORIES[category] ?? 'Tracking';
export const cookieRoleLabel = (role: string) =>
  role === 'functional' ? 'Functional' : (TRACKER_CATEGORIES[role] ?? 'Unclassified');
const cookieAgentAnswerLabel = ({ answer }: { readonly answer: string }) => AGENT_ANSWERS[answer] ?? '';

function joinWithAnd(items: readonly string[]): string {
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

export function siteDataSummary({ cookies, storage, trackers }: SitePrivacyReport): string {
  return joinWithDots([
    isCount(cookies.count) && pluralize(cookies.count, 'cookie'),
    isCount(storage.localStorage) && `${storage.localStorage} local storage`,
    pluralize(trackers.observed, 'tracker'),
  ]);
}

export function trackerRequestSummary({
  count,
  blocked,
}: {
  readonly count: number;
  readonly blocked: number;
}): string {
  const requests = pluralize(count, 'request');
  if (Math.min(blocked, count) === 0) return `${requests} · not blocked`;
  return blocked >= count ? `${requests} · blocked` : `${requests} · ${blocked} blocked`;
}

export function cookieExpiryLabel(expires: number | null, now: number): string {
  if (expires === null) return 'Session';
  const days = Math.round((expires - now) / DAY_MS);
  if (days <= 0) return days < 0 ? 'Expired' : 'Expires today';
  if (days < 60) return `Expires in ${pluralize(days, 'day')}`;
  const months = Math.round(days / 30);
  return `Expires in ${months < 24 ? pluralize(months, 'month') : pluralize(Math.round(days / 365), 'year')}`;
}

export function cookieAgentStatus(state: AgentSite): CookieCard {
  const action =
    state === 'blocked' ? { id: 'reload', label: 'Reload page' } : { id: 'details', label: 'View details' };
  return {
    title: 'Cookie Agent is on',
    detail: PROTECTION_DETAILS[state],
    actions: [{ ...action, primary: true }],
  };
}

export function cookieAgentAnnouncement(state: AgentSite): string {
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

/** What the Cookie Agent does for the site. */
export function sitePrivacySummary({
  agentEnabled,
  protection,
  level,
  trackers,
  consent,
}: SitePrivacyReport): CookieCard {
  if (protection === 'blocked')
    return {
      title: `Tracking protection is on for this site${level === 'strict' ? ' (strict)' : ''}`,
      detail: joinWithDots([
        trackers.blocked > 0
          ? `${pluralize(trackers.blocked, 'tracker request')} blocked on this page`
          : 'No tracker requests blocked on this page',
        consent !== null && cookieAgentAnswerLabel(consent),
      ]),
    };
  if (protection === 'allowed')
    return {
      title: 'Cookie Agent is off for this site',
      detail: 'You allowed cookies here. The counts above are still shown.',
    };
  return agentEnabled
    ? { title: 'Cookie Agent is on', detail: 'Tracking protection is off, so nothing is blocked here.' }
    : {
        title: 'Cookie Agent is off',
        detail: 'The counts above are shown whether or not Cookie Agent is on.',
      };
}

/** What a clearing did, by what was measured after it. */
export function siteDataClearResultMessage(cleared: SiteDataClearing | undefined): string {
  if (cleared && 'cancelled' in cleared)
    return 'Clearing stopped because the page changed. Data on the new page wasn’t touched.';
  const left = cleared?.ok ? cleared.privacy.cookies.count : null;
  if (!cleared?.ok || left === null) return 'Couldn’t confirm that site data was cleared.';
  if (left > 0) return `${pluralize(left, 'cookie')} couldn’t be removed. Reload the page and try again.`;

  const done = `Cleared ${pluralize(cleared.before.cookies ?? 0, 'cookie')}`;
  const { storage } = cleared.privacy;
  const named = (test: (count: Count) => boolean) =>
    joinWithAnd(SITE_STORAGE_KINDS.filter(({ key }) => test(storage[key])).map(({ name }) => name));
  const remaining = named(isPositive);
  if (remaining) return `${done}, but some data remains in ${remaining}. Reload the page and try again.`;
  const unchecked = named((count) => !isCount(count));
  if (unchecked) return `${done}. Couldn’t check ${unchecked}.`;
  return `${done} and this page’s stored data. Reload the page to see the effect.`;
}
