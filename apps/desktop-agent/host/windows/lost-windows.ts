// Brings windows back, each with its tabs: at a start, and when the engine has died and taken them all along.
import { errorMessage } from '#shared/coded-error.ts';
import { hostLog } from '../app/host-log.ts';
import type { HostEvents } from '../bridge/host-events.ts';
import type { SavedWindow, Tabs } from '../tabs/contract.ts';
import type { ShellWindows } from './shell-windows.ts';
import type { DraggedOutWindows } from './tear-off/dragged-out-windows.ts';
import type { WorkspaceWindows } from './workspace-windows.ts';

export interface LostWindows {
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
  readonly draggedOut: () => Pick<DraggedOutWindows, 'open'>;
  readonly tabs: () => Pick<
    Tabs,
    | 'get'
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
  const warn = (error: unknown) => hostLog.warn(`A window could not be opened again: ${errorMessage(error)}`);

  async function bringBack({ bounds, pageIds, selectedId }: SavedWindow): Promise<void> {
    const { get, moveToWindow, listOpenBrowserPages, emitOpenBrowserPages } = parts.tabs();
    const listed = new Set(listOpenBrowserPages(registry.primary).map(({ id }) => id));
    const returning = pageIds.filter((id) => listed.has(id));
    const window = returning.length > 0 ? await parts.draggedOut().open(bounds) : undefined;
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
  }

  async function openSavedWindows(): Promise<void> {
    for (const window of parts.tabs().awaitedWindows()) {
      await bringBack(window).catch(warn);
      parts.tabs().windowIsBack(window);
    }
  }

  return Object.freeze({
    openSavedWindows,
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
