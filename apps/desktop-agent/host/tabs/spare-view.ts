import { errorMessage } from '#shared/coded-error.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import { hostLog } from '../app/host-log.ts';
import { newTabId, type PageViews } from './page-views.ts';
import type { Tab } from './tab.ts';
import type { TabLookup } from './tab-store.ts';

/**
 * How long to wait before the next spare is made, so that it never competes with the tab that is being
 * opened.
 */
const REFILL_DELAY_MS = 250;

/** One blank, hidden view in the profile's partition, so that a new tab need not wait for a process to start. */
export interface SpareView {
  scheduleBrowserViewPoolRefill(): void;
  /** The spare, to be made a tab by the caller. A view cannot change windows cheaply: one elsewhere is given up. */
  claimPrewarmedBrowserView(window: ShellWindow): Tab | undefined;
  discardBrowserViewPool(): void;
}

export function createSpareView(parts: {
  readonly store: Pick<TabLookup, 'isLive'>;
  readonly views: Pick<PageViews, 'createBrowserView' | 'removeTab'>;
  /** Undefined while there is none, or no profile to make views for. */
  readonly currentWindow: () => ShellWindow | undefined;
  readonly quitting: () => boolean;
}): SpareView {
  const { store, views, quitting } = parts;
  let spare: Tab | undefined;
  /** The refill that is due or under way. */
  let refill: NodeJS.Timeout | undefined;

  function scheduleBrowserViewPoolRefill(): void {
    if (refill || quitting()) return;
    const own = setTimeout(async () => {
      const window = parts.currentWindow();
      const made = window && (await makeSpare(window));
      if (refill !== own) return made && views.removeTab(made);
      refill = undefined;
      spare = made ?? spare;
      // The person has gone to another window meanwhile, and whoever asked for a spare there counted on this one.
      if (window && window !== parts.currentWindow()) {
        discardBrowserViewPool();
        scheduleBrowserViewPoolRefill();
      }
    }, REFILL_DELAY_MS).unref();
    refill = own;
  }

  async function makeSpare(window: ShellWindow): Promise<Tab | undefined> {
    if (quitting() || (spare && store.isLive(spare))) return undefined;
    try {
      return await views.createBrowserView(newTabId('prewarm'), { window });
    } catch (error) {
      if (!quitting() && !window.state.closed)
        hostLog.warn(`Could not pre-warm a browser tab: ${errorMessage(error)}`);
      return undefined;
    }
  }

  function claimPrewarmedBrowserView(window: ShellWindow): Tab | undefined {
    const claimed = spare;
    spare = undefined;
    scheduleBrowserViewPoolRefill();
    if (!claimed) return undefined;
    if (store.isLive(claimed) && claimed.view.window === window && isUnused(claimed)) return claimed;
    // An agent may have taken it for a page of its own.
    if (isUnused(claimed) || claimed.view.state.crashed) void views.removeTab(claimed);
    return undefined;
  }

  function discardBrowserViewPool(): void {
    clearTimeout(refill);
    refill = undefined;
    if (spare) void views.removeTab(spare);
    spare = undefined;
  }

  return Object.freeze({ scheduleBrowserViewPoolRefill, claimPrewarmedBrowserView, discardBrowserViewPool });
}

function isUnused({ view, userVisible }: Tab): boolean {
  return !userVisible && view.state.url === '' && !view.state.loading && !view.state.crashed;
}
