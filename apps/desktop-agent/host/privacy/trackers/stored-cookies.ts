// Removes tracking cookies that a page wrote with its scripts: those pass through no request.
import { isSameSite } from '#shared/web/registrable-site.ts';
import { isWithinDomain } from '#shared/web/web-url.ts';
import type { Cookie, CookieChange, Partition } from '#shell/types/index.ts';
import type { CookieDecisions } from '../cookies/cookie-controls.ts';
import type { JourneyRequests } from '../sign-in/journeys.ts';
import { classifyCookie, isTrackingRole } from './cookie-roles.ts';
import { cookieAddress, cookieHost, traitsFromCookie } from './cookie-traits.ts';
import type { Embeds } from './embeds.ts';

export interface StoredCookieParts {
  readonly controls: Pick<CookieDecisions, 'cookiesAllowedFor' | 'protectionLevel'>;
  readonly journeys: Pick<JourneyRequests, 'protectsCookie' | 'deferStoredCookie'>;
  readonly embeds: Pick<Embeds, 'usersOf'>;
  /** Hosts of the partition's open websites. */
  readonly pageHosts: () => readonly string[];
  /** The cookie records an answer to a consent prompt, or may do so: it is then held for the consent agent. */
  readonly keepsConsentCookie: (host: string, name: string) => boolean;
  readonly onRemoved: () => void;
}

/** Judges each cookie that a partition stores. */
export function createStoredCookieJudge(partition: Partition, parts: StoredCookieParts) {
  const { controls, journeys, embeds } = parts;

  return ({ cookie, removed }: Pick<CookieChange, 'cookie' | 'removed'>): void => {
    const host = cookieHost(cookie);
    if (removed || !host) return;
    const pages = parts.pageHosts();
    if (!isSuspect(cookie, host, pages) || mayStay(cookie, host, pages)) return;
    journeys.deferStoredCookie(partition, cookie);
    parts.onRemoved();
    partition.cookies.remove(cookieAddress(cookie), cookie.name).catch(() => {});
  };

  /** Pages that are open now and have loaded something from the host's site. */
  function embeddersOf(host: string, pages: readonly string[]): readonly string[] {
    return embeds.usersOf(host).filter((user) => pages.some((page) => isSameSite(page, user)));
  }

  function isSuspect(cookie: Cookie, host: string, pages: readonly string[]): boolean {
    const ownPage = pages.find((page) => isSameSite(page, host));
    const facts = { ...traitsFromCookie(cookie), domain: host };
    if (isTrackingRole(classifyCookie(facts, ownPage))) return true;
    return controls.protectionLevel() === 'strict' && !ownPage && embeddersOf(host, pages).length > 0;
  }

  function mayStay(cookie: Cookie, host: string, pages: readonly string[]): boolean {
    const isAllowed = (page: string) => controls.cookiesAllowedFor(page);
    const embedders = embeddersOf(host, pages);
    const below = pages.filter((page) => isWithinDomain(page, host));
    const ownSite = pages.filter((page) => isSameSite(page, host));
    return (
      journeys.protectsCookie(partition, cookie) ||
      isLoopback(host) ||
      isAllowed(host) ||
      // A page may store for its parent domain.
      (below.length > 0 && [...below, ...embedders].every(isAllowed)) ||
      (embedders.length > 0 && [...ownSite, ...embedders].every(isAllowed)) ||
      // Last, because asking holds the cookie.
      parts.keepsConsentCookie(host, cookie.name)
    );
  }
}

/** Whether a host is this computer, as with our own servers and those of people who build websites. */
function isLoopback(host: string): boolean {
  return (
    host.startsWith('127.') || ['localhost', '::1', '[::1]'].includes(host) || host.endsWith('.localhost')
  );
}
