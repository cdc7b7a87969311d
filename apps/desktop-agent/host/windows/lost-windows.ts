// Brings windows back, each with its tabs: at a start, when the engine has died and taken them all along, and when the
// person wants one back that they closed.
import { pause } from '#common/schedule.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { PageView, ShellWindow } from '#shell/types/index.ts';
import { hostLog } from '../app/host-log.ts';
import type { HostEvents } from '../bridge/host-events.ts';
import type { SavedWindow, Tabs, WindowPlace } from '../tabs/contract.ts';
import type { ShellWindows } from './shell-windows.ts';
import type { DraggedOutWindows } from './tear-off/dragged-out-windows.ts';
import type { WorkspaceWindows } from './workspace-windows.ts';

/** How long to wait until a tab is shown. Its page may never come up. */
const SHOWN_LIMIT_MS = 5_000;

export interface LostWindows {
  /** A window's own page, or that of a tab: whether the person works in it. */
  follow(page: PageView): void;
  /** Somebody asked for what this one shows, so none that comes back covers it. */
  staysInFront(window: ShellWindow): void;
  /** For every window that has closed, while it still counts among the others. */
  windowCloses(): void;
  /** All of them, with the tabs that they had. */
  bringWindowsBack(): Promise<void>;
  /** Those that were open beside the first, which lists all saved tabs so far. Never fails. */
  openSavedWindows(): Promise<void>;
  /**
   * A window in front with the tabs that `fill` lists in it; that gives the one to be shown. Without one the page
   * returns to its conversation. When the window doesn't open, the first one has the tabs.
   */
  openWindowFor(
    place: WindowPlace & { readonly key: string },
    fill: (window: ShellWindow) => string,
  ): Promise<void>;
}

export function createLostWindows(parts: {
  readonly workspace: WorkspaceWindows;
  readonly windows: () => Pick<ShellWindows, 'ensureOrvanWindow'>;
  readonly draggedOut: () => Pick<DraggedOutWindows, 'open' | 'bringToFront'>;
  readonly tabs: () => Pick<
    Tabs,
    | 'get'
    | 'getBrowserSurfaceCoordinator'
    | 'moveToWindow'
    | 'reorderOpenBrowserPages'
    | 'listOpenBrowserPages'
    | 'emitOpenBrowserPages'
    | 'saveTabs'
    | 'awaitedWindows'
    | 'windowIsBack'
    | 'conversations'
  >;
  readonly events: Pick<HostEvents, 'pushToPage'>;
  readonly engineIsLost: () => boolean;
}): LostWindows {
  const { workspace, events } = parts;
  const { registry } = workspace;
  const used = new WeakSet<ShellWindow>();
  /** The window that is to appear in front, with the keyboard, as soon as its page can take keys. */
  let coming: ShellWindow | undefined;
  const warn = (error: unknown) => hostLog.warn(`A window could not be opened again: ${errorMessage(error)}`);

  async function bringBack({ pageIds, selectedId, inFront, key, ...place }: SavedWindow): Promise<void> {
    const { get, moveToWindow, reorderOpenBrowserPages, listOpenBrowserPages } = parts.tabs();
    const pages = new Set(pageIds);
    const returning = listOpenBrowserPages(registry.primary).flatMap(({ id }) => (pages.has(id) ? [id] : []));
    const [inUse] = workspace.workspaceWindows;
    if (returning.length === 0 && !parts.tabs().conversations()[key]) return;
    const shown = returning.find((id) => id === selectedId) ?? '';
    // Whoever has begun to work in the first window stays there.
    const leads = () => inFront && inUse?.state.visible === true && !used.has(inUse);
    const window = await parts.draggedOut().open(place.bounds, {
      inactive: !leads(),
      maximized: place.maximized,
      prepare(opened) {
        // One that still waits for its page gets it where it belongs.
        for (const id of returning) if (!get(id)) registry.assign(id, opened);
        beginWith(opened, key, shown || returning[0]);
        if (leads()) coming = opened;
      },
    });
    coming = undefined;
    if (!window) return;
    // Before its tab is there: what is typed from here on would go to the window that it covers.
    const isInFront = leads();
    if (isInFront) await parts.draggedOut().bringToFront(window);
    for (const id of returning) registry.assign(id, window);
    for (const id of returning) {
      const tab = get(id);
      if (tab) await moveToWindow(tab, window);
    }
    // Each that moved came behind those that still wait for their pages.
    reorderOpenBrowserPages(window, returning);
    select(window, shown);
    if (!inUse?.state.visible) return;
    // The engine loads nothing in a window that is wholly covered, so it lies in front until its tab is there.
    for (let waited = 0; shown && waited < SHOWN_LIMIT_MS && !isShown(window, shown); waited += 50)
      await pause(50);
    if (!isInFront && !used.has(window)) await inUse.focus();
  }

  /**
   * Has the window's page begin in the Space of this tab, and with the conversations of the earlier window.
   */
  function beginWith(window: ShellWindow, key: string, pageId = ''): void {
    workspace.updateContext(window, { key, activeBrowserViewId: pageId });
  }

  function select(window: ShellWindow, shown: string): void {
    const { listOpenBrowserPages, emitOpenBrowserPages } = parts.tabs();
    emitOpenBrowserPages();
    events.pushToPage(window.page, 'pages', listOpenBrowserPages(window));
    events.pushToPage(window.page, 'activatePage', shown);
  }

  async function openWindowFor(
    { bounds, maximized, key }: WindowPlace & { readonly key: string },
    fill: (window: ShellWindow) => string,
  ): Promise<void> {
    let shown = '';
    const window = await parts.draggedOut().open(bounds, {
      maximized,
      prepare(opened) {
        shown = fill(opened);
        beginWith(opened, key, shown || registry.pageIdsOf(opened)[0]);
      },
    });
    if (!window) return parts.tabs().emitOpenBrowserPages();
    select(window, shown);
    await parts.draggedOut().bringToFront(window);
  }

  function staysInFront(window: ShellWindow): void {
    used.add(window);
    // It would take the keyboard in the middle of a word.
    if (coming && !coming.state.visible) coming.show({ focus: false }).catch(warn);
    coming = undefined;
  }

  function follow(page: PageView): void {
    page.on('pressed', () => {
      const { window } = page;
      staysInFront(window);
      // After a tab was dragged out of it, a window may tell of no focus when the person comes back to it.
      if (workspace.workspaceWindows[0] !== window) workspace.windowFocused(window);
    });
  }

  /** Whether a window shows its selected page. Home and the tasks are drawn by the window's own page. */
  function isShown(window: ShellWindow, id: string): boolean {
    const { get, getBrowserSurfaceCoordinator } = parts.tabs();
    const { committedTabId } = getBrowserSurfaceCoordinator(window).presentation;
    return committedTabId === id && get(id)?.view.state.loading !== true;
  }

  async function openSavedWindows(): Promise<void> {
    const awaited = parts.tabs().awaitedWindows();
    for (const window of awaited) {
      await bringBack(window).catch(warn);
      parts.tabs().windowIsBack(window);
    }
    // What was written in one that has not come back is waiting for it no longer.
    const { primary } = registry;
    if (awaited.length > 0 && primary) events.pushToPage(primary.page, 'unsentTextsLeft', null);
  }

  return Object.freeze({
    openSavedWindows,
    openWindowFor,
    follow,
    staysInFront,
    windowCloses() {
      if (!parts.engineIsLost()) return;
      // The others follow at once, and the session must hold them all.
      try {
        parts.tabs().saveTabs();
      } catch (error) {
        hostLog.warn(errorMessage(error));
      }
    },
    async bringWindowsBack() {
      if (await parts.windows().ensureOrvanWindow()) await openSavedWindows();
    },
  });
}
