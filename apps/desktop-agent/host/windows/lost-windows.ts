// Brings windows back, each with its tabs: at a start, and when the engine has died and taken them all along.
import { pause } from '#common/schedule.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import { hostLog } from '../app/host-log.ts';
import type { HostEvents } from '../bridge/host-events.ts';
import type { SavedWindow, Tabs } from '../tabs/contract.ts';
import type { ShellWindows } from './shell-windows.ts';
import type { DraggedOutWindows } from './tear-off/dragged-out-windows.ts';
import type { WorkspaceWindows } from './workspace-windows.ts';

/** For a page that never comes up. */
const SHOWN_LIMIT_MS = 5_000;

export interface LostWindows {
  windowOpened(window: ShellWindow): void;
  /** For every window that has closed, while it still counts among the others. */
  windowCloses(): void;
  /** All of them, with the tabs that they had. */
  bringWindowsBack(): Promise<void>;
  /** Those that were open beside the first, which lists all saved tabs so far. Never fails. */
  openSavedWindows(): Promise<void>;
}

export function createLostWindows(parts: {
  readonly workspace: WorkspaceWindows;
  readonly windows: () => Pick<ShellWindows, 'ensureOrvanWindow'>;
  readonly draggedOut: () => Pick<DraggedOutWindows, 'open' | 'bringToFront'>;
  readonly tabs: () => Pick<
    Tabs,
    | 'get'
    | 'selectedIn'
    | 'moveToWindow'
    | 'listOpenBrowserPages'
    | 'emitOpenBrowserPages'
    | 'saveTabs'
    | 'awaitedWindows'
    | 'windowIsBack'
  >;
  readonly events: Pick<HostEvents, 'pushToPage'>;
  readonly engineIsLost: () => boolean;
}): LostWindows {
  const { workspace, events } = parts;
  const { registry } = workspace;
  const used = new WeakSet<ShellWindow>();
  const warn = (error: unknown) => hostLog.warn(`A window could not be opened again: ${errorMessage(error)}`);

  async function bringBack({ bounds, pageIds, selectedId, inFront }: SavedWindow): Promise<void> {
    const { get, moveToWindow, listOpenBrowserPages, emitOpenBrowserPages } = parts.tabs();
    const listed = new Set(listOpenBrowserPages(registry.primary).map(({ id }) => id));
    const returning = pageIds.filter((id) => listed.has(id));
    const [inUse] = workspace.workspaceWindows;
    const window =
      returning.length > 0 ? await parts.draggedOut().open(bounds, { inactive: true }) : undefined;
    if (!window) return;
    for (const id of returning) {
      const tab = get(id);
      // One that still waits for its page gets it where it belongs.
      if (tab) await moveToWindow(tab, window);
      else registry.assign(id, window);
    }
    emitOpenBrowserPages();
    events.pushToPage(window.page, 'pages', listOpenBrowserPages(window));
    const shown = returning.find((id) => id === selectedId) ?? returning[0];
    if (shown) events.pushToPage(window.page, 'activatePage', shown);
    if (!inUse?.state.visible) return;
    // The engine loads nothing in a window that is wholly covered, so it lies in front until its tab is there.
    for (let waited = 0; waited < SHOWN_LIMIT_MS && !isShown(window, shown); waited += 50) await pause(50);
    if (inFront && !isInUse(inUse)) await parts.draggedOut().bringToFront(window);
    else await inUse.focus();
  }

  const isShown = (window: ShellWindow, id = '') =>
    workspace.selectedPageIdOf(window) === id && parts.tabs().get(id)?.view.state.loading === false;

  /** Whoever has begun to work in the first window meanwhile stays there. */
  function isInUse(window: ShellWindow | undefined): boolean {
    return window !== undefined && (used.has(window) || parts.tabs().selectedIn(window)?.typedInto === true);
  }

  async function openSavedWindows(): Promise<void> {
    for (const window of parts.tabs().awaitedWindows()) {
      await bringBack(window).catch(warn);
      parts.tabs().windowIsBack(window);
    }
  }

  return Object.freeze({
    openSavedWindows,
    windowOpened(window: ShellWindow) {
      window.page.on('pressed', () => used.add(window));
    },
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
