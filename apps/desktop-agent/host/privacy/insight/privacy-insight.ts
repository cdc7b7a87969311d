// While the Cookie Agent is off: says once per visit that a site stores data or reaches trackers.
import type { PrivacyInspection, SiteInsight } from '#shared/privacy/contract.ts';
import type { CookieControlsSettings } from '#shared/privacy/cookie-settings.ts';
import type { Tab, TabEvents } from '../../tabs/contract.ts';
import { createSiteVisits, SETTLE_MS, type SiteVisit } from './site-visits.ts';

export interface PrivacyInsightParts {
  readonly tabEvents: TabEvents;
  /** Undefined while no profile is open: nothing is said before the person's choice is known. */
  readonly settings: () => CookieControlsSettings | undefined;
  readonly inspect: (tab: Tab) => Promise<PrivacyInspection | { readonly ok: false }>;
  /** The tab is in front of the person. */
  readonly isEligible: (tab: Tab) => boolean;
  readonly publish: (tab: Tab, site: string, insight: SiteInsight) => void;
  readonly settleMs?: number;
}

export function createPrivacyInsight(parts: PrivacyInsightParts): { readonly dispose: () => void } {
  const { tabEvents, inspect, isEligible, publish, settleMs = SETTLE_MS } = parts;
  const visits = createSiteVisits();
  const timers = new Map<Tab, NodeJS.Timeout>();

  const isWanted = () => {
    const settings = parts.settings();
    return settings !== undefined && !settings.enabled && settings.insights;
  };

  function cancel({ tab }: { readonly tab: Tab }): void {
    clearTimeout(timers.get(tab));
    timers.delete(tab);
  }

  function loaded({ tab, url }: { readonly tab: Tab; readonly url: string }): void {
    cancel({ tab });
    // Also while nothing may be said, so that coming back later is a visit of its own.
    const visit = visits.arrive(tab, url);
    if (!visit || !isWanted()) return;
    timers.set(
      tab,
      setTimeout(() => {
        timers.delete(tab);
        evaluate(tab, url, visit).catch(() => {});
      }, settleMs),
    );
  }

  async function evaluate(tab: Tab, url: string, visit: SiteVisit): Promise<void> {
    const isDue = () =>
      !tab.view.state.closed && tab.currentUrl === url && isWanted() && !visit.told && isEligible(tab);
    if (!isDue()) return;
    const insight = insightFor(await inspect(tab));
    if (!insight || !isDue()) return;
    visit.told = true;
    publish(tab, visit.site, insight);
  }

  const offs = [
    tabEvents.on('navigating', cancel),
    tabEvents.on('closed', cancel),
    tabEvents.on('navigated', loaded),
  ];
  return Object.freeze({
    dispose() {
      for (const off of offs) off();
      for (const tab of [...timers.keys()]) cancel({ tab });
    },
  });
}

/** What is worth mentioning, or undefined. */
export function insightFor(
  inspection: PrivacyInspection | { readonly ok: false },
): Required<SiteInsight> | undefined {
  if (!inspection.ok) return undefined;
  const cookies = inspection.cookies.count ?? 0;
  const localStorage = inspection.storage.localStorage ?? 0;
  const trackers = inspection.trackers.observed;
  if (cookies > 0 || localStorage > 0) return { kind: 'storage', cookies, localStorage, trackers };
  return trackers > 0 ? { kind: 'tracking', cookies: 0, localStorage: 0, trackers } : undefined;
}
