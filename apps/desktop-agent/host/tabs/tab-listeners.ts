import { errorMessage } from '#shared/coded-error.ts';
import type { SurfacePresentation } from '#shared/tabs/surface.ts';
import type {
  Frame,
  NavigationRequest,
  Off,
  PageScript,
  Partition,
  ShellWindow,
  WindowOpenAnswer,
  WindowOpenRequest,
} from '#shell/types/index.ts';
import type { MinimizedTabRecord, Tab } from './tab.ts';

/** What an area hears of tabs. Listeners are called in the order they were added, and never waited for. */
export interface TabNotices {
  /** A partition gets its first website. The place for request hooks, permissions and downloads. */
  partitionUsed(partition: Partition, use: { readonly incognito: boolean }): void;
  /** A view exists and has loaded nothing yet: the place for `tab.view.on(…)`. Spare views and hidden pages, too. */
  created(tab: Tab): void;
  /** The host sends the tab somewhere, reloads it or gives up what it was loading. */
  navigationBegun(tab: Tab, navigation: { readonly url: string; readonly signIn: boolean }): void;
  /** The tab has a new document, or a new address within its document. `httpStatus` only for a new document. */
  visited(tab: Tab, visit: { readonly url: string; readonly httpStatus?: number }): void;
  /** What the host asked for has loaded, perhaps under another address. */
  requestLoaded(tab: Tab, request: { readonly url: string; readonly title: string }): void;
  /** The page wants another program to open an address, such as `mailto:`. Nothing has been opened. */
  outsideLink(tab: Tab, link: { readonly url: string; readonly frame: Frame }): void;
  /** A page opened another one. */
  linked(tab: Tab, opener: Tab): void;
  /** The tab is about to be presented in its window, perhaps hidden behind an overlay. `previous` may be the same. */
  showing(tab: Tab, previous: Tab | undefined): void;
  /** The tab is on screen, and the keyboard has been placed. */
  shown(tab: Tab, how: { readonly focus: boolean }): void;
  /** The window's tabs have left the screen. */
  hidden(window: ShellWindow): void;
  resized(tab: Tab): void;
  surfaceChanged(window: ShellWindow, presentation: SurfacePresentation): void;
  /** The window's page was just sent its list of tabs. */
  listed(window: ShellWindow): void;
  /** The tab is being closed for good, by the person or with its window. */
  closing(tab: Tab | MinimizedTabRecord): void;
  /** The view is about to be closed or has died. The tab may live on: with another view, or minimized. */
  removed(tab: Tab): void;
  /** The last private tab of this partition has gone: forget whatever was kept for it. */
  privatePartitionCleared(partition: string): void;
}

/** What tabs ask the areas. The first listener with an answer decides. */
export interface TabQuestions {
  /** True takes an address that is no page's to load or to open, such as a link to the application itself. */
  interceptAddress(tab: Tab, url: string): boolean;
  /** True stops a navigation that the page itself asked for. */
  blocksNavigation(tab: Tab, request: NavigationRequest): boolean;
  /** For a website's request for another window that is not to become a tab. */
  answerWindowOpen(tab: Tab, request: WindowOpenRequest): WindowOpenAnswer | undefined;
  /** For a window that a window's own page opens for itself. */
  answerShellWindowOpen(window: ShellWindow, request: WindowOpenRequest): WindowOpenAnswer | undefined;
  /** True for a sign-in page, or a page on the way of a sign-in. */
  isAuthenticating(tab: Tab, url: string): boolean;
  /** True while the page is being recorded, captured or watched: it is then neither discarded nor given up. */
  needsPage(tab: Tab): boolean;
  /** True while an agent works in the page, which can answer what that asks. */
  hasAgent(tab: Tab): boolean;
  /** Opens a window for a page that is to have its own; nothing when that failed. */
  openWindow(): Promise<ShellWindow | undefined> | undefined;
}

export type TabListener = Partial<TabNotices & TabQuestions>;

/** The two lists by which other areas attach to tabs. */
export interface TabAttachments {
  listen(listener: TabListener): Off;
  /** For every website's view that is made from now on, so add it while the host is put together. */
  addPageScript(script: PageScript): void;
}

export interface TabListeners extends TabAttachments {
  pageScripts(): readonly PageScript[];
  tell<Name extends keyof TabNotices>(name: Name, ...args: Parameters<TabNotices[Name]>): void;
  ask<Name extends keyof TabQuestions>(
    name: Name,
    ...args: Parameters<TabQuestions[Name]>
  ): ReturnType<TabQuestions[Name]> | undefined;
}

export function createTabListeners(): TabListeners {
  const listeners = new Set<TabListener>();
  const scripts: PageScript[] = [];

  function call(listener: TabListener, name: keyof TabListener, args: readonly unknown[]): unknown {
    const hear = listener[name];
    return hear && callTabListener(name, () => Reflect.apply(hear, listener, args));
  }

  return Object.freeze({
    listen(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    addPageScript: (script) => void scripts.push(script),
    pageScripts: () => [...scripts],
    tell(name, ...args) {
      for (const listener of [...listeners]) call(listener, name, args);
    },
    ask(name, ...args) {
      for (const listener of [...listeners]) {
        const answer = call(listener, name, args);
        if (answer) return answer as ReturnType<TabQuestions[typeof name]>;
      }
      return undefined;
    },
  } satisfies TabListeners);
}

/** Calls a listener so that its failure, now or later, is logged and harms neither the tab nor other listeners. */
export function callTabListener(name: string, listener: () => unknown): unknown {
  const report = (error: unknown) =>
    console.warn(JSON.stringify({ event: 'tab_event_listener_failed', name, message: errorMessage(error) }));
  try {
    const result = listener();
    return result instanceof Promise ? result.catch(report) : result;
  } catch (error) {
    return report(error);
  }
}
