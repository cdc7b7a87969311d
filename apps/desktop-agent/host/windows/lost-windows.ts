// Brings windows back, each with its tabs: at a start, and when the engine has died and taken them all along.
import { errorMessage } from '#shared/coded-error.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import { hostLog } from '../app/host-log.ts';
import type { HostEvents } from '../bridge/host-events.ts';
import type { SavedWindow, Tabs } from '../tabs/contract.ts';
import type { ShellWindows } from './shell-windows.ts';
import type { DraggedOutWindows } from './tear-off/dragged-out-windows.ts';
import type { WorkspaceWindows } from './workspace-windows.ts';

export interface LostWindows {
  /** For every window that has closed, while it still counts among the others. */
  windowCloses(): void;
  /** The first window gets all saved tabs, and hands those of the others on. */
  bringWindowsBack(): Promise<void>;
  /** The first window lists all these tabs so far. */
  openSavedWindows(saved: readonly SavedWindow[]): Promise<void>;
}

export function createLostWindows(parts: {
  readonly workspace: WorkspaceWindows;
  readonly windows: () => Pick<ShellWindows, 'ensureOrvanWindow'>;
  readonly draggedOut: () => Pick<DraggedOutWindows, 'open'>;
  readonly tabs: () => Pick<Tabs, 'get' | 'moveToWindow' | 'listOpenBrowserPages' | 'emitOpenBrowserPages'>;
  readonly events: Pick<HostEvents, 'pushToPage'>;
  readonly engineIsLost: () => boolean;
}): LostWindows {
  const { workspace, events } = parts;
  const { registry } = workspace;
  /** All but the primary one. */
  let lost: readonly SavedWindow[] | undefined;

  async function bringBack({ bounds, pageIds, selectedId }: SavedWindow): Promise<void> {
    const { get, moveToWindow, listOpenBrowserPages, emitOpenBrowserPages } = parts.tabs();
    const listed = new Set(listOpenBrowserPages(workspace.current).map(({ id }) => id));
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

  async function openSavedWindows(saved: readonly SavedWindow[]): Promise<void> {
    for (const window of saved)
      await bringBack(window).catch((error) =>
        hostLog.warn(`A window could not be opened again: ${errorMessage(error)}`),
      );
  }

  return Object.freeze({
    openSavedWindows,
    windowCloses() {
      if (!parts.engineIsLost()) return;
      lost ??= registry.windows
        .filter((window) => window !== registry.primary)
        .map((window: ShellWindow) => ({
          bounds: window.state.bounds,
          pageIds: registry.pageIdsOf(window),
          selectedId: workspace.selectedPageIdOf(window),
        }));
    },
    async bringWindowsBack() {
      const others = lost ?? [];
      lost = undefined;
      if (await parts.windows().ensureOrvanWindow()) await openSavedWindows(others);
    },
  });
}
