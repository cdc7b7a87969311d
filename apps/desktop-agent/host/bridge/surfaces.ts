import type { PageView, ShellWindow } from '#shell/types/index.ts';

/** What the bridge must know about the application's windows. Everything is read afresh for every message. */
export interface BridgeSurfaces {
  /** Address of the UI pages; empty until they are served. */
  readonly frontendUrl: string;
  /** Settles when the UI's pages have an address again. Until then nobody can tell whether a page is ours. */
  readonly frontendAbsence: Promise<void> | undefined;
  /** The window that operations act on when they don't name one. */
  readonly currentWindow: ShellWindow | undefined;
  /** Shell windows and detached task windows. */
  readonly workspaceWindows: readonly ShellWindow[];
  readonly voiceOverlay: ShellWindow | undefined;
  /** The views of tabs that show one of the application's own pages, in tab order, of every window. */
  readonly internalDocuments: readonly PageView[];
  /** False, changing nothing, for windows that never become current: task windows, overlays. */
  activateWorkspaceWindow(window: ShellWindow): boolean;
}

/**
 * Starts a handler with the caller's window as the current one, and gives the one before back as soon as it returns.
 * Pages also call from windows that nobody is looking at, and keys, menus and links must not follow them there.
 */
export function inWindowOf<Result>(
  surfaces: BridgeSurfaces,
  caller: PageView,
  handler: () => Result,
): Result {
  const previous = surfaces.currentWindow;
  surfaces.activateWorkspaceWindow(caller.window);
  try {
    return handler();
  } finally {
    if (previous) surfaces.activateWorkspaceWindow(previous);
  }
}
