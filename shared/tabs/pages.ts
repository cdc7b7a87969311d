// What the host tells the UI about tabs.
import { parseSecureUrl } from '../web/web-url.ts';

/** Why a tab stays loaded while nobody looks at it. */
export const BACKGROUND_RETENTION_VALUES = Object.freeze(['saved-app', 'utility', 'media', 'task'] as const);
export type BackgroundRetention = (typeof BACKGROUND_RETENTION_VALUES)[number];

/** Where a link wants its page to open. */
export const LINK_DISPOSITIONS = Object.freeze(['foreground-tab', 'background-tab', 'new-window'] as const);
export type LinkDisposition = (typeof LINK_DISPOSITIONS)[number];

/** The web players of the music services, by the provider's id. */
export const mediaProviderHosts = Object.freeze({
  youtube_music: 'music.youtube.com',
  spotify: 'open.spotify.com',
});
export type MediaProvider = keyof typeof mediaProviderHosts;

export type LoadPhase =
  | 'ready'
  | 'loading'
  | 'waiting'
  | 'document'
  | 'stopped'
  | 'form-answer'
  | 'failed'
  | 'download'
  | 'unresponsive'
  | 'renderer-exited'
  | 'network-retrying'
  | 'network-waiting'
  | 'network-failed'
  | 'network-review';

/** What a tab's page is doing, and whether the person must be offered a way out. */
export interface LoadStateSnapshot {
  /** Counts the navigations of the main frame. */
  readonly navigation: number;
  readonly phase: LoadPhase;
  readonly recoveryRequired: boolean;
  /** Only in the phase `renderer-exited`. */
  readonly rendererReason?: string;
}

/** The spaces and the task that a tab belongs to. A private tab is in no space. */
export interface TabBelonging {
  readonly spaceId: string | null;
  /** The space that it was opened from. */
  readonly launchContextSpaceId: string | null;
  readonly taskOwnerId: string | null;
}

export interface SavedAppLaunch {
  readonly savedAppLaunch: boolean;
  readonly savedAppId?: string;
  readonly savedAppAccountId?: string;
}

/** The state of one tab with a page: what tab operations answer, and what the toolbar shows. */
export interface TabState extends TabBelonging {
  readonly id: string;
  readonly url: string;
  readonly title: string;
  readonly loading: boolean;
  readonly loadState: LoadStateSnapshot;
  /** The engine's name for the failure of the last load, such as `ERR_NAME_NOT_RESOLVED`. */
  readonly error?: string;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  readonly zoomFactor: number;
  readonly incognito: boolean;
  readonly openerId: string | null;
  /** It shows a sign-in page, or a page on the way of a sign-in. */
  readonly authentication: boolean;
}

/** One tab of a window's strip. A minimized tab without a page lacks the optional members. */
export interface PageListEntry extends TabBelonging, SavedAppLaunch {
  readonly id: string;
  readonly url: string;
  readonly title: string;
  readonly faviconUrl: string;
  readonly loading: boolean;
  readonly audible: boolean;
  /** Its page is unloaded, and loads when the tab is shown. */
  readonly discarded: boolean;
  /** Its page is the one that the window presents. None is while something of the UI covers the page. */
  readonly active: boolean;
  readonly attached: boolean;
  readonly visible: boolean;
  readonly incognito: boolean;
  readonly minimized: boolean;
  readonly mediaProvider: MediaProvider | null;
  /** Milliseconds since 1970. */
  readonly lastActivatedAt: number;
  readonly loadState?: LoadStateSnapshot;
  readonly openerId?: string | null;
  readonly authentication?: boolean;
  /** It shows one of the application's own pages. */
  readonly internal?: boolean;
  /** What the person has typed into the address box for it, and not opened. */
  readonly typedAddress?: string | undefined;
  /** Only of a minimized tab without a page. */
  readonly backgroundRetention?: BackgroundRetention | null;
}

export interface PastPage {
  readonly url: string;
  readonly title: string;
  /** It answered a form that was sent, and without that the site may say something else. */
  readonly answersForm?: boolean | undefined;
  /** What its scripts keep with it, as the shell tells it. */
  readonly state?: string | undefined;
}

/** The pages that a tab has been on. */
export interface PageHistory {
  readonly entries: readonly PastPage[];
  /** The place of the one that it shows. */
  readonly current: number;
}

/** How a page comes back that a tab has had before. */
export interface ReturningPage extends Pick<PastPage, 'answersForm'> {
  /** Where Back and Forward lead from it, which is the current entry. */
  readonly history?: PageHistory | undefined;
}

/** How the page of a closed tab comes back. */
export interface ReopenedPage extends ReturningPage {
  /** What was left in the page, and written beside it, is kept under this id. */
  readonly tabId?: string | undefined;
}

/** What is remembered of a closed tab, enough to open it again. */
export interface ClosedTabSnapshot extends TabBelonging, SavedAppLaunch {
  readonly returning: ReopenedPage;
  readonly url: string;
  readonly title: string;
  readonly backgroundRetention: BackgroundRetention | null;
}

/** How the load of a page went, for whoever waits for a provider's sign-in page. */
export type AuthorizationNavigation =
  | { readonly phase: 'loading' }
  | { readonly phase: 'document'; readonly httpStatus: number }
  | { readonly phase: 'failed'; readonly failed: true };

/** What a change lays over a tab's state when it is pushed. */
export interface TabStateChange extends Partial<Pick<TabState, 'loading' | 'url' | 'title' | 'error'>> {
  readonly faviconUrl?: string;
  /** A provider's sign-in came back in this tab. */
  readonly oauthCallback?: OAuthOutcome;
  /** Shown in the place of the title. */
  readonly notice?: string;
}

/** The event `state`: of the tab on screen, or the outcome of any tab's load. */
export type TabStateMessage =
  | (TabState & TabStateChange)
  | { readonly id: string; readonly authorizationNavigation: AuthorizationNavigation };

/** The event `linkedPage`: a page opened this tab, and it wants to be selected. */
export interface LinkedPageMessage extends TabState {
  readonly disposition: LinkDisposition;
  readonly activate: true;
  readonly linked: true;
  /** The temporary tab, such as a download's, from which the host returns to this one. */
  readonly replacesPageId?: string;
}

/** The event `contextOpenLink`: the UI is to open this address in a new tab. */
export interface OpenLinkMessage {
  readonly url: string;
  readonly disposition?: LinkDisposition;
  readonly openerId?: string;
  readonly spaceId?: string | null;
  readonly viewSource?: boolean;
  readonly incognito?: boolean;
}

/** The event `selectionAction`: what the person chose for a page, or for the text selected in it. */
export interface SelectionAction {
  readonly action: 'search' | 'ask' | 'ask-page';
  readonly selectionText?: string;
  readonly viewId?: string;
}

export function normalizeLinkedPageDisposition(value: unknown): LinkDisposition {
  return LINK_DISPOSITIONS.find((disposition) => disposition === value) ?? 'foreground-tab';
}

export function mediaProviderForUrl(url: string): MediaProvider | null {
  const host = parseSecureUrl(url)?.hostname;
  const providers = Object.keys(mediaProviderHosts) as MediaProvider[];
  return providers.find((provider) => mediaProviderHosts[provider] === host) ?? null;
}

/** The space in whose strip a tab stands; null outside all spaces. */
export function spaceOfPage(page: Pick<TabBelonging, 'spaceId' | 'launchContextSpaceId'>): string | null {
  return page.spaceId ?? page.launchContextSpaceId;
}

/** How a provider's authorization in a tab has ended. */
export interface OAuthOutcome {
  readonly ok: boolean;
  readonly provider?: string;
  readonly reason?: 'expired' | 'cancelled' | 'error' | 'unavailable';
}
