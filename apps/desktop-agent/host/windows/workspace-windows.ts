import { randomUUID } from 'node:crypto';

import type { ShellWindow } from '#shell/types/index.ts';
import { type BrowserWindowRegistry, createBrowserWindowRegistry } from './window-registry.ts';

/** What the host keeps of a window for as long as it is open. */
export interface WindowContext {
  /** By it the window's page finds what only pages know. A window that is opened again has that of the earlier one. */
  readonly key: string;
  /** The tab selected in it. */
  readonly activeBrowserViewId: string | null;
  /** The Space that the person is in there. A new window is in none until its page tells. */
  readonly activeSpaceId?: string | null | undefined;
  /** Its tabs are hidden because something of the UI covers their place. */
  readonly browserViewsSuspendedForOverlay: boolean;
}

/**
 * The windows with tabs, and the current one among them: the one that operations mean when they name none.
 *
 * Code that waits must note the window it works for first, since another may be the current one afterwards.
 */
export interface WorkspaceWindows {
  readonly registry: BrowserWindowRegistry;
  readonly current: ShellWindow | undefined;
  /** Every open window that shows the UI, with tabs or without, the one focused last first. */
  readonly workspaceWindows: readonly ShellWindow[];
  /** Counts the window among those until it closes. */
  add(window: ShellWindow): void;
  /** The person has moved to this window: it leads the focus order, and becomes current if it has tabs. */
  windowFocused(window: ShellWindow): void;
  contextOf(window: ShellWindow): WindowContext;
  updateContext(window: ShellWindow, change: Partial<WindowContext>): void;
  /** False, changing nothing, for a window that is gone or has no tabs. */
  activateWorkspaceWindow(window: ShellWindow | undefined): boolean;
  /** Forgets a closed window and answers the tabs that died with it. If it was the current one, the primary one is now. */
  windowClosed(window: ShellWindow): readonly string[];

  /** The window that owns the tab, else the current one. */
  hostWindowOf(pageId: string): ShellWindow | undefined;
  isSelectedInOwningWindow(pageId: string): boolean;
  /** The empty text when none is selected. */
  selectedPageIdOf(window: ShellWindow | undefined): string;
  /**
   * The tab that a request from this window may touch: the one it names, else the selected one, and only while the
   * window owns it. Else the empty text.
   */
  pageForWindowRequest(window: ShellWindow | undefined, requestedId?: string): string;
}

export function createWorkspaceWindows(): WorkspaceWindows {
  const registry = createBrowserWindowRegistry();
  const contexts = new WeakMap<ShellWindow, WindowContext>();
  let current: ShellWindow | undefined;
  let windowFocusOrder: readonly ShellWindow[] = [];

  function add(window: ShellWindow): void {
    windowFocusOrder = [...windowFocusOrder, window];
    window.on('closed', () => (windowFocusOrder = windowFocusOrder.filter((other) => other !== window)));
  }

  function windowFocused(window: ShellWindow): void {
    windowFocusOrder = [window, ...windowFocusOrder.filter((other) => other !== window)];
    activateWorkspaceWindow(window);
  }

  function contextOf(window: ShellWindow): WindowContext {
    const known = contexts.get(window);
    if (known) return known;
    const context = { key: randomUUID(), activeBrowserViewId: null, browserViewsSuspendedForOverlay: false };
    contexts.set(window, context);
    return context;
  }

  function updateContext(window: ShellWindow, change: Partial<WindowContext>): void {
    contexts.set(window, { ...contextOf(window), ...change });
  }

  function activateWorkspaceWindow(window: ShellWindow | undefined): boolean {
    if (!window || window.state.closed || !registry.has(window)) return false;
    current = window;
    return true;
  }

  function windowClosed(window: ShellWindow): readonly string[] {
    const deadPages = registry.unregister(window);
    if (current === window) current = registry.primary;
    return deadPages;
  }

  function hostWindowOf(pageId: string): ShellWindow | undefined {
    const owner = registry.windowOf(pageId);
    return owner && !owner.state.closed ? owner : current;
  }

  function selectedPageIdOf(window: ShellWindow | undefined): string {
    return (window && contextOf(window).activeBrowserViewId) ?? '';
  }

  function pageForWindowRequest(window: ShellWindow | undefined, requestedId = ''): string {
    const pageId = requestedId || selectedPageIdOf(window);
    return window && pageId && registry.windowOf(pageId) === window ? pageId : '';
  }

  return Object.freeze({
    registry,
    get current() {
      return current;
    },
    get workspaceWindows() {
      return windowFocusOrder;
    },
    add,
    windowFocused,
    contextOf,
    updateContext,
    activateWorkspaceWindow,
    windowClosed,
    hostWindowOf,
    isSelectedInOwningWindow: (pageId: string) =>
      pageId !== '' && selectedPageIdOf(registry.windowOf(pageId)) === pageId,
    selectedPageIdOf,
    pageForWindowRequest,
  });
}
