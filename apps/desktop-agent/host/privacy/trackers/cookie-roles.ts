// What a cookie is for, as far as that is certain. A cookie without a role is never taken for a tracking one.
import type { CookieRole, TrackerCategory } from '#shared/privacy/contract.ts';
import { isSameSite } from '#shared/web/registrable-site.ts';
import { type CookieTraits, cookieHost } from './cookie-traits.ts';
import { classifyTracker } from './tracker-hosts.ts';

/** Documented names of well-known measuring and advertising products. */
const NAMES: ReadonlyMap<string, TrackerCategory> = new Map([
  ...named(
    'analytics',
    `_ga _gid _gat __utma __utmb __utmc __utmt __utmv __utmz _hjid _hjFirstSeen _hjIncludedInSessionSample
    _hjAbsoluteSessionInProgress _clck _clsk ajs_anonymous_id ajs_user_id _pk_testcookie _mkto_trk`,
  ),
  ...named('advertising', '_fbp _fbc _uetsid _uetvid _ttp _pin_unauth _scid _rdt_uuid _cc_id'),
]);

/** Names of those that go on with an account or container. The longest come first. */
const PREFIXES = [
  ...named('analytics', '_ga_ _gat_ _gac_ _hjSessionUser_ _hjSession_ _pk_id. _pk_ses. amplitude_id_'),
  ...named('advertising', '_gcl_'),
].toSorted(([one], [other]) => other.length - one.length);

function named(category: TrackerCategory, names: string) {
  return names.split(/\s+/).map((name) => [name, category] as const);
}

export interface CookieFacts extends Partial<Pick<CookieTraits, 'httpOnly' | 'persistence'>> {
  readonly name: string;
  /** The stored domain, or the host of the request that carried the cookie. */
  readonly domain?: string;
}

/** What a cookie is for. `pageSite` is a host of the page in question; empty when no page is known. */
export function classifyCookie(cookie: CookieFacts, pageSite = ''): CookieRole {
  const domain = cookieHost(cookie);
  const isFirstParty = isSameSite(domain, pageSite);
  const tracker = isFirstParty ? undefined : classifyTracker(domain);
  if (tracker) return tracker;
  const { name, httpOnly, persistence } = cookie;
  const byName = NAMES.get(name) ?? PREFIXES.find(([prefix]) => isOfFamily(name, prefix))?.[1];
  if (byName) return byName;
  // The shape of a login.
  return httpOnly && persistence === 'session' && (isFirstParty || !pageSite) ? 'functional' : '';
}

const isOfFamily = (name: string, prefix: string) => name.startsWith(prefix) && name.length > prefix.length;

export function isTrackingRole(role: CookieRole): boolean {
  return role !== '' && role !== 'functional';
}
