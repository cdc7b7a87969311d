import { registrableSite } from '#shared/web/registrable-site.ts';
import type { Tab } from '../../tabs/contract.ts';
import { hostOf } from './tracker-counts.ts';

/** How long a page is left alone after it has loaded: its scripts still need a moment to do what they do. */
export const SETTLE_MS = 2_500;

/** A tab staying on one site, through reloads and the site's other pages. */
export interface SiteVisit {
  readonly site: string;
  /** The person was told something in this visit. */
  told: boolean;
}

export interface SiteVisits {
  /** The visit that a loaded page belongs to; undefined for what is no website. */
  arrive(tab: Tab, url: string): SiteVisit | undefined;
}

export function createSiteVisits(): SiteVisits {
  const visits = new WeakMap<Tab, SiteVisit>();
  return Object.freeze({
    arrive(tab, url) {
      const site = registrableSite(hostOf(url));
      if (!site) return undefined;
      const current = visits.get(tab);
      const visit = current?.site === site ? current : { site, told: false };
      visits.set(tab, visit);
      return visit;
    },
  } satisfies SiteVisits);
}
