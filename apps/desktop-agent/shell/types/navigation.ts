import type { Off } from './events.ts';
import type { Frame } from './frame.ts';

export interface ViewNavigation {
  /** Settles when the document has loaded, became a download or failed. */
  load(url: string, options?: LoadOptions): Promise<LoadResult>;
  reload(options?: { readonly ignoreCache?: boolean }): Promise<void>;
  stop(): Promise<void>;
  /**
   * Counts from where the last step leads, also before that page is there. Nothing happens where there is no such page.
   * It goes nowhere, either, and tells the place when the page there answers a form and is not the engine's any more: it
   * could only be loaded without the form, so somebody has to be asked.
   */
  goBack(): Promise<number | undefined>;
  goForward(): Promise<number | undefined>;
  history(): Promise<ViewHistory>;
  goToEntry(index: number): Promise<number | undefined>;
  /**
   * Puts the page, or the next one where the view is blank, in the place of the current entry of this history. Other
   * entries load when somebody goes there.
   */
  continueHistory(history: ViewHistory): Promise<void>;
  /** What the page's site keeps for this tab alone. Undefined when that is longer. */
  sessionStorage(mostLetters: number): Promise<SessionStorage | undefined>;
  /** Gives it to the next page of its site, which has lost it with the view that it was in. */
  returnSessionStorage(storage: SessionStorage): Promise<void>;
  /**
   * Calls a self-contained function in the documents of the next page before any script of their own runs, beside them as
   * `Frame.call` does.
   */
  callFirst<Args extends unknown[]>(script: (...args: Args) => void, args: Args): Promise<void>;
  /**
   * Decides over navigations that the page itself asks for (links, scripts, redirects of them) in its main frame,
   * before anything is sent. One guard at a time; without one everything is allowed.
   */
  guardNavigation(guard: (request: NavigationRequest) => 'allow' | 'block'): Off;
}

export interface LoadOptions {
  readonly referrer?: string;
}

export type LoadResult =
  { readonly ok: true; readonly download: boolean } | ({ readonly ok: false } & LoadFailure);

/**
 * Why a page did not load. `code` is the engine's own negative number: -3 for an aborted load, -105 for an unknown host
 * and so on.
 */
export interface LoadFailure {
  readonly code: number;
  /** The engine's name for it, such as `ERR_ABORTED`. */
  readonly description: string;
  readonly url: string;
}

/** What a page keeps for its tab, such as a sign-in or a draft. The engine drops it together with the view. */
export interface SessionStorage {
  readonly origin: string;
  readonly items: readonly (readonly [key: string, value: string])[];
}

export interface ViewHistory {
  readonly entries: readonly HistoryEntry[];
  readonly current: number;
}

export interface HistoryEntry {
  readonly url: string;
  readonly title: string;
  /** The page is what the site answered to a form that was sent: loading it again sends the form again, or misses it. */
  readonly answersForm?: boolean | undefined;
  /** What the page keeps with the entry for its scripts, in the shell's own form. */
  readonly state?: string | undefined;
}

export interface NavigationRequest {
  readonly url: string;
  readonly frame: Frame;
  readonly redirected: boolean;
}
