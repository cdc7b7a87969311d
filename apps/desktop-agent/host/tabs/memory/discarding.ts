// Gives memory back when the machine is short of it, by unloading tabs that nobody has looked at for a while.
import { BLANK_URL } from '#shared/tabs/addresses.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type { PageList } from '../page-list.ts';
import type { TabSession } from '../session/tab-session.ts';
import { historyAt, type Tab } from '../tab.ts';
import type { TabListeners } from '../tab-listeners.ts';
import type { TabLookup } from '../tab-store.ts';
import type { MemoryPressure } from './memory-pressure.ts';
import { canReclaimPage } from './page-probe.ts';
import { browserDiscardProtected } from './retention.ts';

const IDLE_MS = 60_000;

/** How many tabs are looked into at one go. */
const BATCH_SIZES: Partial<Record<MemoryPressure, number>> = { moderate: 2, critical: 4 };

export interface TabDiscarding {
  /**
   * Unloads a few idle tabs that hold nothing of the person's, and answers their ids: minimized ones at moderate
   * pressure, any at critical. Each keeps its address, title and icon, and loads again when it is shown.
   */
  reclaimMemory(pressure: MemoryPressure): Promise<readonly string[]>;
}

export function createMemoryPressureReclaimer(parts: {
  readonly store: TabLookup;
  readonly listeners: Pick<TabListeners, 'ask'>;
  readonly session: Pick<TabSession, 'commitBrowserSessionTopology'>;
  readonly pageList: Pick<PageList, 'emitOpenBrowserPages'>;
  readonly quitting: () => boolean;
}): TabDiscarding {
  const { store, listeners } = parts;
  /** When each tab was last looked into. Those that had to stay go behind those that have not been. */
  const lastAttempts = new WeakMap<Tab, number>();
  let attempts = 0;
  let running = false;

  async function reclaimMemory(pressure: MemoryPressure): Promise<readonly string[]> {
    const batchSize = BATCH_SIZES[pressure];
    if (running || !batchSize) return [];
    running = true;
    try {
      const attemptOf = (tab: Tab) => lastAttempts.get(tab) ?? 0;
      const batch = store
        .all()
        .filter((tab) => isReclaimable(tab, pressure))
        .sort((a, b) => attemptOf(a) - attemptOf(b) || a.lastActivatedAt - b.lastActivatedAt)
        .slice(0, batchSize);
      const discarded: string[] = [];
      for (const tab of batch) if (await reclaim(tab, pressure)) discarded.push(tab.id);
      return discarded;
    } finally {
      running = false;
    }
  }

  function isReclaimable(tab: Tab, pressure: MemoryPressure): boolean {
    if (parts.quitting() || !store.isLive(tab) || Date.now() - tab.lastActivatedAt < IDLE_MS) return false;
    const use = {
      active: store.selectedIn(store.windowOf(tab)) === tab,
      needed: listeners.ask('needsPage', tab) === true,
      authentication: listeners.ask('isAuthenticating', tab, tab.currentUrl) === true,
    };
    return (pressure === 'critical' || tab.minimized) && !browserDiscardProtected(tab, use, pressure);
  }

  /**
   * Unloads a tab's page, if it still may. While that is being asked, the tab may be selected, go elsewhere or begin to
   * play.
   */
  async function reclaim(tab: Tab, pressure: MemoryPressure): Promise<boolean> {
    lastAttempts.set(tab, ++attempts);
    const describe = () => `${tab.navigationGeneration}:${tab.resourceDocumentEpoch} ${tab.currentUrl}`;
    const asked = describe();
    const isUnchanged = () => isReclaimable(tab, pressure) && describe() === asked;
    if (!(await canReclaimPage(tab.view)) || !isUnchanged()) return false;
    if ((await tab.view.objectsToLeaving()) || !isUnchanged()) return false;
    return discardBrowserDocument(tab);
  }

  async function discardBrowserDocument(tab: Tab): Promise<boolean> {
    const { view, pendingUrl, faviconUrl, history } = tab;
    const url = parseWebUrl(pendingUrl || tab.currentUrl);
    if (!url) return false;
    const retained = {
      url: url.href,
      title: view.state.title || url.hostname,
      faviconUrl,
      history: historyAt(url.href, history),
    };
    Object.assign(tab, { discardedPage: retained, discarding: true, pendingUrl: '' });

    const unloaded = await view.load(BLANK_URL).then(
      ({ ok }) => ok,
      () => false,
    );
    // It was shown meanwhile, and is on its way back.
    if (!store.isLive(tab) || tab.discardedPage !== retained) return false;
    if (!unloaded) Object.assign(tab, { discardedPage: null, pendingUrl });
    tab.discarding = false;
    parts.session.commitBrowserSessionTopology();
    parts.pageList.emitOpenBrowserPages();
    return unloaded;
  }

  return Object.freeze({ reclaimMemory });
}
