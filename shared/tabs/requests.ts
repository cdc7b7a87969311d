// Arguments and results of the browser's host methods.
import type { BackgroundRetention, LinkDisposition, PageListEntry, ReopenedPage, TabState } from './pages.ts';
import type { ViewBounds } from './surface.ts';

/** Whose a tab is. What is left out stays as it is; null or the empty text takes it away. */
export interface TabOwnershipOptions {
  readonly incognito?: boolean | undefined;
  readonly openerId?: string | null | undefined;
  readonly spaceId?: string | null | undefined;
  readonly launchContextSpaceId?: string | null | undefined;
  readonly backgroundRetention?: BackgroundRetention | null | undefined;
  readonly taskOwnerId?: string | null | undefined;
  readonly savedAppLaunch?: boolean | undefined;
  readonly savedAppId?: string | undefined;
  readonly savedAppAccountId?: string | undefined;
}

export interface NewPageOptions extends TabOwnershipOptions {
  /** `about:blank` when left out. */
  readonly url?: string | undefined;
  readonly title?: string | undefined;
  /** False leaves the screen as it is. */
  readonly activate?: boolean | undefined;
  readonly bounds?: ViewBounds | undefined;
  /** The UI's open transition: a website is previewed in it while the session is being saved. */
  readonly presentationToken?: string | undefined;
  readonly presentationTabId?: string | undefined;
  readonly resumeOverlay?: boolean | undefined;
}

export interface OpenPageOptions extends NewPageOptions {
  /** The tab to open it in; made when there is none. */
  readonly id?: string | undefined;
  /** The tab of this name is used when there is one. */
  readonly key?: string | undefined;
  /** False takes neither a tab at the same site nor the one named by `key`. */
  readonly reuseExisting?: boolean | undefined;
  /** Takes only a tab at this very address. */
  readonly reuseExactUrl?: boolean | undefined;
  /** A web page that the tab has loaded stays. */
  readonly preserveExistingPage?: boolean | undefined;
  /** Loads even when the tab is there already. */
  readonly refreshExistingPage?: boolean | undefined;
  /** The address was typed without "https://": where nobody answers to that, it means the page without it. */
  readonly schemeIsGuessed?: boolean | undefined;
}

export interface CreatePageOptions extends NewPageOptions {
  /** Decides its place after the opener. */
  readonly disposition?: LinkDisposition | undefined;
  readonly viewSource?: boolean | undefined;
  /** A blank tab that waits for an address: the UI keeps the screen and the keyboard. */
  readonly addressEntry?: boolean | undefined;
  /** With `activate` false: loads when it is first shown. */
  readonly deferLoad?: boolean | undefined;
  /** It comes back, and is no new visit. */
  readonly returning?: ReopenedPage | undefined;
  /** The page begins a sign-in, whose cookies must not be blocked. */
  readonly authentication?: boolean | undefined;
}

export interface ShowPageOptions {
  readonly id: string;
  readonly bounds?: ViewBounds | undefined;
  readonly focus?: boolean | undefined;
  /** Unless true, the page is presented hidden, as if behind an overlay. */
  readonly resumeOverlay?: boolean | undefined;
}

/** Which tab is meant: the one with this id, or the window's selected tab. */
export interface PageChoice {
  readonly id?: string | null | undefined;
}

export interface NavigateOptions extends PageChoice {
  readonly action: 'back' | 'forward' | 'reload' | 'keep-waiting' | 'stop';
  /** The navigation that a recovery control was drawn for: a late click does nothing to a newer one. */
  readonly navigation?: number | undefined;
  /** The page is loaded anew because its address was entered: that asks for no form to be sent again. */
  readonly isEntered?: boolean | undefined;
}

export type NavigateResult = TabState & { readonly reloadStarted?: boolean };

export type ReloadMode = 'normal' | 'hard' | 'empty-cache-hard';

export type ZoomAction = 'in' | 'out' | 'reset';

export interface PagesResult {
  readonly ok: boolean;
  readonly pages: readonly PageListEntry[];
}

export interface PageResult extends PagesResult {
  /** The list entry of a minimized tab that has no page. */
  readonly page?: TabState | PageListEntry;
}

export type RevealedMediaPage = Pick<PagesResult, 'pages'> &
  ({ readonly ok: true; readonly page: TabState } | { readonly ok: false; readonly error: string });

export interface ActiveSpaceResult extends PagesResult {
  readonly activeSpaceId: string | null;
  /** The tab last shown in that space. */
  readonly pageId: string | null;
}

export interface FocusShellResult {
  readonly ok: boolean;
  readonly stale?: boolean;
  readonly windowFocused?: boolean;
  readonly shellFocused?: boolean;
}
