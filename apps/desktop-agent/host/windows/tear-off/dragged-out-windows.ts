// The windows that are made for a tab or a task that leaves its own.
import type { Bounds, Screens, ShellWindow } from '#shell/types/index.ts';
import type { Frontend, FrontendLoad } from '../../processes/frontend.ts';
import type { ShellWindows } from '../shell-windows.ts';
import { keepWindowOnDisplay } from '../window-geometry.ts';
import type { WorkspaceWindows } from '../workspace-windows.ts';

/** When to take the focus again. The window in which a drag ended takes it back a moment later. */
const FOCUS_RETRY_MS = 120;

export interface DraggedOutWindows {
  /** A new window whose page is ready and has no tab yet. Undefined, leaving nothing behind, when it didn't load. */
  open(
    bounds: Bounds,
    options?: {
      readonly inactive?: boolean;
      /** These are then the bounds that it goes back to. */
      readonly maximized?: boolean | undefined;
      /** Before its page asks for the tabs. */
      readonly prepare?: (window: ShellWindow) => void;
    },
  ): Promise<ShellWindow | undefined>;
  /** Loads the UI into any window: one that was dragged out shows only its tab. */
  fill(window: ShellWindow, options?: Pick<FrontendLoad, 'passive'>): Promise<void>;
  bringToFront(window: ShellWindow): Promise<void>;
  /** False for the last window, which is the application's own. */
  isDraggedOutWindow(window: ShellWindow): boolean;
  closeEmptyDraggedOutWindow(window: ShellWindow): { readonly ok: boolean; readonly reason?: string };
}

export function createDraggedOutWindows(parts: {
  readonly windows: Pick<ShellWindows, 'createWindow'>;
  readonly workspace: WorkspaceWindows;
  readonly frontend: Pick<Frontend, 'loadFrontend'>;
  readonly screens: Screens;
  readonly platform: NodeJS.Platform;
  readonly warn: (failure: unknown) => void;
}): DraggedOutWindows {
  const { workspace, screens } = parts;
  const draggedOut = new WeakSet<ShellWindow>();
  const closing = new WeakSet<ShellWindow>();

  async function open(
    bounds: Bounds,
    { inactive = false, maximized = false, prepare }: Parameters<DraggedOutWindows['open']>[1] = {},
  ): Promise<ShellWindow | undefined> {
    let window: ShellWindow | undefined;
    try {
      window = await parts.windows.createWindow({ primary: false, bounds, shown: true, inactive });
      draggedOut.add(window);
      keepWindowOnDisplay(window, screens);
      if (parts.platform === 'darwin') joinFullScreenSpace(window);
      prepare?.(window);
      await fill(window);
      // It appears with its page, as an ordinary one.
      if (maximized) await window.maximize();
      return window;
    } catch (failure) {
      parts.warn(failure);
      if (!window) return undefined;
      // What was to be in it goes to the first window instead of closing.
      for (const id of workspace.registry.pageIdsOf(window)) workspace.registry.release(id);
      await window.destroy();
      return undefined;
    }
  }

  /**
   * Brings a new window to the desktop of the one in full screen. On macOS that is a desktop of its own, and the new
   * one would open on another.
   */
  function joinFullScreenSpace(window: ShellWindow): void {
    const filling = workspace.workspaceWindows.filter(({ state }) => state.fullScreen);
    if (filling.length === 0) return;
    const setEverywhere = (is: boolean) => void window.setOnAllWorkspaces(is).catch(() => {});
    const leave = () =>
      filling.some(({ state }) => state.fullScreen && !state.closed) || setEverywhere(false);
    setEverywhere(true);
    for (const other of filling)
      for (const change of ['full-screen', 'closed'] as const) window.on('closed', other.on(change, leave));
  }

  async function bringToFront(window: ShellWindow): Promise<void> {
    // A window that had the keyboard before the drag ended may tell of no second focus.
    workspace.windowFocused(window);
    await window.show({ focus: true });
    setTimeout(() => window.state.focused || window.focus().catch(() => {}), FOCUS_RETRY_MS).unref();
  }

  const isLast = (window: ShellWindow) =>
    workspace.registry.windows.every((other) => other === window || other.state.closed || closing.has(other));

  function closeEmptyDraggedOutWindow(window: ShellWindow) {
    if (!draggedOut.has(window)) return { ok: false };
    if (closing.has(window)) return { ok: true };
    if (isLast(window)) {
      draggedOut.delete(window);
      return { ok: false, reason: 'last-window' };
    }
    closing.add(window);
    window.close().catch(parts.warn);
    return { ok: true };
  }

  const isDraggedOutWindow = (window: ShellWindow) =>
    !window.state.closed && draggedOut.has(window) && !isLast(window);
  const fill: DraggedOutWindows['fill'] = (window, options) =>
    parts.frontend.loadFrontend(window, { ...options, tabOnly: isDraggedOutWindow(window) });

  return Object.freeze({
    open,
    fill,
    bringToFront,
    isDraggedOutWindow,
    closeEmptyDraggedOutWindow,
  });
}
