import type { PageView, ShellWindow } from '#shell/types/index.ts';

/**
 * Which window owns which tab. A tab without an owner of its own belongs to the primary window, so there is never
 * one that nobody shows.
 */
export interface BrowserWindowRegistry {
  /** Becomes the primary one when asked or when there is none. */
  register(window: ShellWindow, options?: { readonly primary?: boolean }): void;
  /**
   * The tabs that die with the window. The primary one's live on in the oldest window left, which takes its place.
   */
  unregister(window: ShellWindow): readonly string[];
  has(window: ShellWindow): boolean;
  get(windowId: number): ShellWindow | undefined;
  /** In the order they were registered. */
  readonly windows: readonly ShellWindow[];
  readonly primary: ShellWindow | undefined;
  /** False, changing nothing, for a window that is not registered. */
  assign(pageId: string, window: ShellWindow): boolean;
  release(pageId: string): void;
  windowOf(pageId: string): ShellWindow | undefined;
  /** Those that were given to the window, in no order. */
  pageIdsOf(window: ShellWindow): readonly string[];
  /** The window whose own page this is; tabs are never a window's own page. */
  windowForSender(page: PageView): ShellWindow | undefined;
}

export function createBrowserWindowRegistry(): BrowserWindowRegistry {
  const windows = new Map<number, ShellWindow>();
  const owners = new Map<string, ShellWindow>();
  let primary: ShellWindow | undefined;

  function register(window: ShellWindow, options: { readonly primary?: boolean } = {}): void {
    windows.set(window.id, window);
    if (options.primary || !primary) primary = window;
  }

  function unregister(window: ShellWindow): readonly string[] {
    if (!windows.delete(window.id)) return [];
    const own = pageIdsOf(window);
    if (window === primary) {
      primary = windows.values().next().value;
      for (const pageId of own) {
        if (primary) owners.set(pageId, primary);
        else owners.delete(pageId);
      }
      return [];
    }
    own.forEach(release);
    return own;
  }

  function pageIdsOf(window: ShellWindow): readonly string[] {
    return [...owners].flatMap(([pageId, owner]) => (owner === window ? pageId : []));
  }

  function release(pageId: string): void {
    owners.delete(pageId);
  }

  function assign(pageId: string, window: ShellWindow): boolean {
    if (!has(window)) return false;
    owners.set(pageId, window);
    return true;
  }

  function has(window: ShellWindow): boolean {
    return windows.has(window.id);
  }

  function windowOf(pageId: string): ShellWindow | undefined {
    return owners.get(pageId) ?? primary;
  }

  return Object.freeze({
    register,
    unregister,
    has,
    get: (windowId: number) => windows.get(windowId),
    get windows() {
      return [...windows.values()];
    },
    get primary() {
      return primary;
    },
    assign,
    release,
    windowOf,
    pageIdsOf,
    windowForSender: (page: PageView) =>
      [...windows.values()].find((window) => window.page === page && !window.state.closed),
  });
}
