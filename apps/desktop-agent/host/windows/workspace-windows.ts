import { randomUUID } from 'node:crypto';

import type { Frame, PageView, ShellWindow } from '#shell/types/index.ts';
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
  /** Runs the task with this window as the current one until it returns; undefined when the window is gone. */
  runInWindow<Result>(window: ShellWindow | undefined, task: () => Result): Result | undefined;
  /** Forgets a closed window and answers the tabs that died with it. If it was the current one, the primary one is now. */
  windowClosed(window: ShellWindow): readonly string[];

  /** The window that owns the tab, else the current one. */
  hostWindowOf(pageId: string): ShellWindow | undefined;
  /** The window whose own page this is, or that owns the tab showing it; undefined for any other page. */
  owningWindowOf(page: PageView): ShellWindow | undefined;
  /** The window of the tab that the frame belongs to, else the current one. */
  browserWindowForFrame(frame: Frame): ShellWindow | undefined;
  isSelectedInOwningWindow(pageId: string): boolean;
  pageIsInOtherWindow(pageId: string): boolean;
  /** The empty text when none is selected. */
  selectedPageIdOf(window: ShellWindow | undefined): string;
  /**
   * The tab that a request from this window may touch: the one it names, else the selected one, and only while the
   * window owns it. Else the empty text.
   */
  pageForWindowRequest(window: ShellWindow | undefined, requestedId?: string): string;
}

/** `pageIdOf` names the tab whose page a view shows. */
export function createWorkspaceWindows(pageIdOf: (page: PageView) => string | undefined): WorkspaceWindows {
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

  function runInWindow<Result>(window: ShellWindow | undefined, task: () => Result): Result | undefined {
    const previous = current;
    if (!activateWorkspaceWindow(window)) return undefined;
    try {
      return task();
    } finally {
      activateWorkspaceWindow(previous);
    }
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

  function owningWindowOf(page: PageView): ShellWindow | undefined {
    const pageId = pageIdOf(page);
    return registry.windowForSender(page) ?? (pageId === undefined ? undefined : registry.windowOf(pageId));
  }

  function browserWindowForFrame({ view }: Frame): ShellWindow | undefined {
    const pageId = pageIdOf(view);
    return pageId === undefined ? current : hostWindowOf(pageId);
  }

  function selectedPageIdOf(window: ShellWindow | undefined): string {
    return (window && contextOf(window).activeBrowserViewId) ?? '';
  }

  function pageForWindowRequest(window: ShellWindow | undefined, requestedId = ''): string {
    const pageId = requestedId || selectedPageIdOf(window);
    return window && pageId && registry.windowOf(pageId) === window ? pageId : '';
  }

  function pageIsInOtherWindow(pageId: string): boolean {
    const owner = registry.windowOf(pageId);
    return owner !== undefined && owner !== current;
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
    runInWindow,
    windowClosed,
    hostWindowOf,
    owningWindowOf,
    browserWindowForFrame,
    isSelectedInOwningWindow: (pageId: string) =>
      pageId !== '' && selectedPageIdOf(registry.windowOf(pageId)) === pageId,
    pageIsInOtherWindow,
    selectedPageIdOf,
    pageForWindowRequest,
  });
}
