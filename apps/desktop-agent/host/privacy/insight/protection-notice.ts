// While the Cookie Agent is on: says once per visit what it did, in one card for banner and trackers.
import type { CookieControlsSettings } from '#shared/privacy/cookie-settings.ts';
import type { Tab, TabEvents } from '../../tabs/contract.ts';
import { createSiteVisits, SETTLE_MS, type SiteVisit } from './site-visits.ts';

const MAX_WAIT_MS = 20_000;

interface PendingPage {
  readonly url: string;
  readonly visit: SiteVisit;
  readonly timers: readonly NodeJS.Timeout[];
  rejected: boolean;
  /** The consent agent is done with the page. */
  finished: boolean;
  settled: boolean;
}

export interface ProtectionNotice {
  /** Follows the tabs of one bus. */
  watch(tabEvents: TabEvents): () => void;
  /** The consent agent's answer to the page's banner took effect. */
  answered(tab: Tab, answer: string): void;
  /** The consent agent is done with the page. */
  finished(tab: Tab): void;
}

export interface ProtectionNoticeParts {
  /** Undefined while no profile is open. */
  readonly settings: () => CookieControlsSettings | undefined;
  readonly blockedCount: (tab: Tab) => number;
  /** The tab is in front of the person. */
  readonly isEligible: (tab: Tab) => boolean;
  readonly publish: (
    tab: Tab,
    site: string,
    done: { readonly rejected: boolean; readonly blocked: number },
  ) => void;
  readonly settleMs?: number;
  readonly maxWaitMs?: number;
}

export function createProtectionNotice(parts: ProtectionNoticeParts): ProtectionNotice {
  const { settleMs = SETTLE_MS, maxWaitMs = MAX_WAIT_MS } = parts;
  const visits = createSiteVisits();
  const pending = new Map<Tab, PendingPage>();

  function drop({ tab }: { readonly tab: Tab }): void {
    pending.get(tab)?.timers.forEach(clearTimeout);
    pending.delete(tab);
  }

  function loaded({ tab, url }: { readonly tab: Tab; readonly url: string }): void {
    drop({ tab });
    const visit = visits.arrive(tab, url);
    if (!visit || visit.told) return;
    const settle = () => {
      page.settled = true;
      offer(tab);
    };
    const timers = [setTimeout(settle, settleMs), setTimeout(() => offer(tab, true), maxWaitMs)];
    const page: PendingPage = { url, visit, timers, rejected: false, finished: false, settled: false };
    pending.set(tab, page);
  }

  function offer(tab: Tab, isOverdue = false): void {
    const page = pending.get(tab);
    if (!page?.settled || !(page.finished || isOverdue)) return;
    drop({ tab });
    const { url, visit, rejected } = page;
    const settings = parts.settings();
    if (!settings?.enabled || !settings.notify || visit.told) return;
    if (tab.view.state.closed || tab.currentUrl !== url || !parts.isEligible(tab)) return;
    const blocked = parts.blockedCount(tab);
    if (blocked === 0 && !rejected) return;
    visit.told = true;
    parts.publish(tab, visit.site, { rejected, blocked });
  }

  return Object.freeze({
    watch(tabEvents) {
      const offs = [
        tabEvents.on('navigating', drop),
        tabEvents.on('closed', drop),
        tabEvents.on('navigated', loaded),
      ];
      return () => {
        for (const off of offs) off();
      };
    },
    answered(tab, answer) {
      const page = pending.get(tab);
      if (page && answer === 'reject') page.rejected = true;
    },
    finished(tab) {
      const page = pending.get(tab);
      if (page) page.finished = true;
      offer(tab);
    },
  } satisfies ProtectionNotice);
}
