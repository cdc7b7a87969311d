// What the windows' pages may ask for a tab that leaves, and for a window that it left empty.
import { errorMessage } from '#shared/coded-error.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import { hostLog } from '../../app/host-log.ts';
import type { Host } from '../../area.ts';
import type { DraggedOutWindows } from './dragged-out-windows.ts';
import { grabFromTabGeometry, pointFrom, stripScreenRect } from './geometry.ts';
import { createTabMoves } from './tab-moves.ts';
import { createTabTearOffController } from './tear-off-controller.ts';

export const warn = (failure: unknown) =>
  hostLog.warn(`Could not move to another window: ${errorMessage(failure)}`);

export function connectTearOff(
  { areas, shell, bridge }: Pick<Host, 'areas' | 'shell' | 'bridge'>,
  draggedOut: DraggedOutWindows,
): void {
  const { tabs, tasks, windows } = areas;
  const { workspace } = windows;
  const { mainIpc: ipc, events } = bridge;
  const ground = { workspace, draggedOut, events, screens: shell.screens, warn };
  const moves = createTabMoves({ ...ground, tabs, dialogs: shell.dialogs, releaseTask: tasks.unassign });
  const tearOff = createTabTearOffController({ ...ground, moves });
  const pagesOf = (window: ShellWindow) => (window.state.closed ? [] : tabs.listOpenBrowserPages(window));

  windows.listen({ isDraggedOutWindow: draggedOut.isDraggedOutWindow });
  tabs.listen({
    async openWindow() {
      const window = await moves.openWindow();
      if (window) await draggedOut.bringToFront(window);
      return window;
    },
  });

  ipc.handleForCaller('orvan-browser:tab-tear-off-begin', async ({ view }, id, rect, tabGeometry) => {
    const source = view.window;
    const stripRect = stripScreenRect(source.state.contentBounds, rect);
    const tab = tabs.get(id) ?? (await tabs.reviveMinimizedBrowserPage(id));
    if (!tab || !stripRect || moves.refusalFor(tab, source)) return { ok: false };
    const ok = tearOff.begin({ tab, source, stripRect, grab: grabFromTabGeometry(tabGeometry) });
    return { ok, pages: pagesOf(source) };
  });

  ipc.handleForCaller('orvan-browser:tab-tear-off-end', async ({ view }, point) => {
    const source = tearOff.source ?? view.window;
    const action = await tearOff.end(point === 'stay' ? point : pointFrom(point?.x, point?.y));
    return { ok: true, action, pages: pagesOf(source) };
  });

  ipc.handleForCaller('orvan-browser:detach-page', async ({ view: { window } }, id, at) => {
    const tab = tabs.get(id) ?? (await tabs.reviveMinimizedBrowserPage(id));
    const point = pointFrom(at?.screenX, at?.screenY);
    const reason = moves.refusalFor(tab, window);
    if (!tab || reason) return { ok: false, reason, pages: pagesOf(window) };
    // Without a point nobody dragged it: it was made just now, for a new window.
    if (point && !(await moves.mayReload(tab))) return { ok: false, reason: 'kept', pages: pagesOf(window) };
    return { ...(await moves.moveBrowserPageToNewWindow(tab, point)), pages: pagesOf(window) };
  });

  ipc.handleForCaller('orvan-window:close-if-empty', ({ view: { window } }) => {
    const isNeeded =
      pagesOf(window).length > 0 || tearOff.source === window || tasks.executesForAnotherWindow(window);
    return isNeeded ? { ok: false } : draggedOut.closeEmptyDraggedOutWindow(window);
  });
}
