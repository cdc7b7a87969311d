import type { ReloadMode, ZoomAction } from '#shared/tabs/requests.ts';
import type { WebsiteSource, WebsiteSuggestion } from '../../core/orvan-dialog.ts';
import type { Disposer } from '../../core/page-lifetime.ts';

export interface PageIdentity {
  readonly url: string;
  readonly title: string;
  readonly domain: string;
}

/** Icon, title and domain of the page on screen. */
export interface BrowserPageIdentityFeature {
  /** What is left out stays. Drawn before it returns. */
  patch(identity?: Partial<PageIdentity>): void;
}

export interface ExecutionStatusFlags {
  readonly isTeaching: boolean;
  readonly isWorkflowActive: boolean;
  readonly isRecording: boolean;
  /** The task's conversation, which reads its progress out, is not beside the page. */
  readonly isChatClosed: boolean;
}

/** The line in the toolbar that says what the agent, or a recording, does on the page. */
export interface BrowserExecutionStatusFeature {
  setText(title: string, detail: string): void;
  /** How far a recording is. While there is one, no task's words take its place. */
  setRecordingText(title: string, detail: string): void;
  setFlags(flags: Partial<ExecutionStatusFlags>): void;
  setDiscardVisible(visible: boolean): void;
  onDiscard(handler: () => unknown): void;
}

export interface TeachPresentation {
  /** With the product's name filled in. */
  readonly label?: string;
  readonly recording?: boolean;
  readonly workflowControl?: boolean;
}

export interface CastPresentation {
  readonly supported: boolean;
  readonly casting: boolean;
  readonly connecting: boolean;
}

export type InternalRoute = 'history' | 'downloads' | 'preferences';

/** The entries of the menu that belong to the browser itself. */
export interface MoreMenuHandlers {
  readonly openInternal?: (route: InternalRoute) => unknown;
  readonly fullscreen?: () => unknown;
  readonly incognito?: () => unknown;
  readonly developerTools?: () => unknown;
}

/**
 * The menu of more actions and the Teach control. A `set…Handler` gives the function that takes the handler away,
 * unless another one has taken its place.
 */
export interface BrowserMoreMenuFeature {
  isOpen(): boolean;
  setOpen(open: boolean): void;
  setFullscreen(on: boolean): void;
  setIncognitoBusy(busy: boolean): void;
  setBookmarksOpen(open: boolean): void;
  setRecordCurrentAvailable(available: boolean): void;
  setRecordCurrentIdle(idle: boolean): void;
  setTeachAvailable(available: boolean): void;
  setTeachPresentation(presentation: TeachPresentation): void;
  setZoom(zoom: { readonly percent?: number; readonly active?: boolean }): void;
  setCastPresentation(cast: CastPresentation): void;
  setTeachHandler(handler: () => unknown): Disposer;
  setRecordCurrentHandler(handler: () => unknown): Disposer;
  setBookmarkHandler(handler: () => unknown): Disposer;
  setZoomHandler(handler: (action: ZoomAction) => unknown): Disposer;
  setCastHandler(handler: () => unknown): Disposer;
  setHandlers(handlers?: MoreMenuHandlers): void;
}

/** How the page on screen stands to the user's saved apps. */
export interface SaveAppPage {
  readonly canSave?: boolean;
  readonly utilityOwned?: boolean;
  readonly savedApp?: { readonly title?: string; readonly builtin?: boolean } | null;
  readonly savedAccount?: object | null;
  readonly accountAware?: boolean;
  readonly needsSpaceAssignment?: boolean;
  readonly destinationName?: string;
  readonly serviceKey?: string;
}

export interface SaveAppButtonState {
  readonly hidden: boolean;
  readonly saved: boolean;
  readonly busy: boolean;
  readonly label: string;
  readonly onClick?: (() => unknown) | undefined;
}

/** The button that saves the page to a Space. */
export interface BrowserSaveAppFeature {
  configure(handlers: { readonly onClick: () => unknown }): void;
  setPage(page: SaveAppPage): void;
  setBusy(busy: boolean): void;
  render(state: SaveAppButtonState): void;
}

export interface ReloadHandlers {
  reload(): unknown;
  /** Gives up the page that is on its way. */
  stop(): unknown;
  /** Whether the page on screen has a menu of reload modes now. */
  mayOpenMenu(): Promise<boolean>;
  reloadWithMode(mode: ReloadMode): unknown;
}

/** The reload button, and the menu behind a long press on it. */
export interface BrowserReloadFeature {
  configure(handlers: ReloadHandlers): void;
  /** While a page is loading the button stops it. */
  setLoading(loading: boolean): void;
  closeMenu(): void;
}

/** One row under the address box. */
export interface AddressSuggestion extends WebsiteSuggestion {
  readonly title: string;
  readonly source: WebsiteSource;
  /** Of an open tab, which has a row for each action. */
  readonly pageId?: string;
  readonly tabAction?: 'open-another' | 'switch';
  /** What the product's own agent is asked. */
  readonly query?: string;
}

/** The list under the address box. It only draws, and does so before the call returns. */
export interface AddressSuggestionsFeature {
  isOpen(): boolean;
  /** -1 without rows. */
  selectedIndex(): number;
  render(list: { readonly suggestions: readonly AddressSuggestion[]; readonly selectedIndex?: number }): void;
  /** Goes round at both ends. */
  select(index: number): number;
  clear(): void;
}
