import type { OpenLinkMessage, PageListEntry, TabState, TabStateChange } from '#shared/tabs/pages.ts';
import type { FocusShellResult } from '#shared/tabs/requests.ts';
import type { ConversationChange } from '#shared/turns/history.ts';
import type { TaskTabSnapshot } from '../../globals/task-tabs.ts';
import type { TaskExecutionController } from '../../tasks/task-execution-controller.ts';
import type { TaskTurnOptions } from '../../tasks/task-turn.ts';

export interface BrowserWorkspace {
  /** Clears the way for a page; gives whether it is shown beside a task. */
  prepareBrowserWorkspace(options?: { readonly taskContext?: boolean }): boolean;
  /** A finished task is kept as it stands, to come back unchanged. */
  leaveTaskPresentationForDirectBrowsing(): void;
  canSwitchDirectBrowserTabInPlace(): boolean;
  /** Takes the page away, and leaves its task on screen, or Home. */
  closeBrowserToWorkspace(): Promise<boolean>;
  /** Hands the selected tab's browser document to its task, or to the user. */
  setBrowserTaskContext(enabled: boolean): void;
}

/** An empty address or title stands for what the toolbar shows. */
export interface SeenPage {
  readonly loading: boolean;
  readonly url: string;
  readonly title: string;
}

export type OAuthCallback = NonNullable<TabStateChange['oauthCallback']>;

export interface SignIn {
  /** Goes on with the task by itself once the user has signed in on the page. */
  scheduleLoginContinuationCheck(page: SeenPage): void;
  reconcileApprovalWithAuthenticationPage(page: SeenPage): void;
  loginContinuationOptions(): TaskTurnOptions;
  /** True when the callback finished a sign-in, and the page needs nothing more. */
  completeOAuthCallback(callback: OAuthCallback, tab: Pick<TabState, 'id' | 'loadState'>): Promise<boolean>;
}

export interface BrowserSplit {
  restoreBrowserSplitPreference(): void;
  syncBrowserResizeHandle(): void;
}

export interface TeachingEntry {
  openWorkflowTeachingBrowser(options: { readonly preserveCurrentPage: boolean }): Promise<unknown>;
  startWorkflowRecordingFromCurrentPage(): Promise<void>;
}

/** A task and the page that it works on. */
export interface BrowserTaskOperations
  extends BrowserWorkspace,
    SignIn,
    BrowserSplit,
    TeachingEntry,
    Pick<
      TaskExecutionController,
      'openLoginForExecution' | 'prepareBrowserForResult' | 'openExternalAuthorizationUrl'
    > {
  /** Opens the address of a command "open …": beside the task in the mode "inspect", else in a new tab. */
  openCommandUrl(url: string, browserMode?: string): Promise<boolean>;
  /** Opens a link that the host hands over from a page's menu. */
  openContextLink(link: OpenLinkMessage): void;
}

/** The wish of one new blank tab for the keyboard. */
export type AddressFocusRequest = object;

/** Moves the keyboard between the web page on screen and this page. */
export interface Keyboard {
  /** A web page is on screen, with nothing of this page in its place. */
  showsWebPage(): boolean;
  /**
   * Whether a web page is on screen and had the keyboard last: nobody has typed here since, or pressed into Ask's
   * field.
   */
  isWithWebPage(): boolean;
  /** Also while the document that it is for isn't there yet. */
  goesToWebPage(): boolean;
  /** False when no web page is there to take it. */
  toWebPage(): Promise<boolean>;
  /** The next key is for the tab that comes: it presses no button, and isn't written beside the page. */
  leaveForTab(tab: { readonly isChosen: boolean }): void;
  /** Gives whether the person has pressed into a field of this page since, where they are about to write. */
  watchForField(): () => boolean;
  /** The field beside this page in which the person wrote last, or null when the page had the keyboard since. */
  fieldBeside(pageId: string): HTMLElement | null | undefined;
  /**
   * Whether the person wrote last in the address box of that tab, and has neither opened nor given up what stands
   * there.
   */
  isInAddress(tabId: string): boolean;
  /** Notes a key or a press in such a field. Those in a page of its own aren't heard here. */
  noteFieldBeside(event: Pick<Event, 'target'>): void;
  /** Has the keyboard go to that field, and not to the page, when the page is shown. */
  expectFieldBeside(pageId: string, field: HTMLElement): void;
  /** With a `pageId` only while that page is still the one presented. */
  toThisPage(pageId?: string | null): Promise<FocusShellResult | null>;
}

/** Keeps the keyboard in the address box while a blank tab is made. It listens for changes of focus itself. */
export interface AddressFocus {
  createRequest(): AddressFocusRequest;
  start(request: AddressFocusRequest): void;
  bind(request: AddressFocusRequest, pageId: string): Promise<void>;
  finishCreation(request: AddressFocusRequest): void;
  /** The person has opened a new tab, and types its address. */
  isWanted(): boolean;
  release(): void;
}

export interface PageChatActivation {
  readonly url?: string | undefined;
  readonly fresh?: boolean | undefined;
  readonly surfaceSyncDuration?: number;
  /** Whether the panel is open, whatever the site's default. */
  readonly openOverride?: boolean | undefined;
  readonly forceOpen?: boolean | undefined;
}

/** Which task stands beside which page, as pages come and go. */
export interface PageOwnership {
  /** The stored list is asked unless another is given. */
  browserConversationOwner(
    pageId: string,
    pages?: readonly Pick<TabState, 'id' | 'taskOwnerId'>[],
  ): { readonly kind: 'task' | 'page'; readonly id: string };
  taskConversationIsProjected(taskId: string, pageId: string): boolean;
  detachWorkspaceTaskForBrowserSwitch(
    leftPageId: string | null,
    enteredPageId: string | null,
    options?: { readonly taskRestoreEpoch?: number },
  ): void;
  restoreWorkspaceTaskForBrowserView(pageId: string): Promise<boolean>;
  /** Whether the task on screen owns the page beside it. */
  currentTaskBelongsToBrowserView(): boolean;
  hasDirtySessionForHomeReturn(): boolean;
  isDefaultHomeSurface(): boolean;
  isNewTaskComposerSurface(): boolean;
}

/** Whether a conversation is open beside the page: its task's, or the page's own. */
export interface ChatPane {
  isBrowserComposerOpen(): boolean;
  /** False on the product's own pages, which have none. */
  canOpenBrowserComposer(): boolean;
  /** The user's choice, which is kept with the task and for the site. */
  setBrowserComposerOpen(
    open: boolean,
    options?: { readonly focus?: boolean; readonly surfaceSyncDuration?: number },
  ): void;
  /** Another site is shown: opens or closes the page's chat as the user last had it there. */
  syncBrowserAssistantVisibility(url: string, options?: { readonly navigationViewId?: string }): void;
  /** Another page is active: opens or closes its chat. `wasOpen` counts where the site has no choice. */
  presentPageChat(
    activation: PageChatActivation & { readonly url: string; readonly wasOpen?: boolean },
  ): void;
  /** Gives a function that answers whether the panel is open, if the user has opened or closed it since. */
  watchPageChatChoice(): () => boolean | undefined;
  /** The browser is taken away: closes the panel, without making that the user's choice. */
  hidePageChat(): void;
  projectTaskBrowserComposer(taskId: string, options: { readonly surfaceSyncDuration: number }): void;
  syncBrowserComposerOverlay(): void;
}

/** The conversations that belong to pages rather than tasks. */
export interface PageChatOperations {
  renderBrowserAssistantPanel(): void;
  /** The open page beside which this conversation goes on. */
  pageOfChat(taskId: string): PageListEntry | undefined;
  /**
   * Opens a saved conversation beside the page, in place of the one there, which keeps what was being written in it. Beside
   * a page that was opened for the conversation, that was written while it came.
   */
  showPageChat(
    pageId: string,
    entry: SavedPageChat,
    page: { readonly url: string; readonly duration: number; readonly wasOpen: boolean },
  ): void;
  /** The whole answer so far. */
  showStreamedText(turn: { readonly id: string; readonly lastTurnId: string }, text: string): void;
  /** A turn that the page only watched has ended like this. */
  showFinishedTurn(entry: SavedPageChat): void;
  /** Whether a view shows an older picture of the conversation. */
  isOlderThan(change: ConversationChange): boolean;
  /** Shows what others have added to a saved conversation, wherever it stands beside a page. */
  catchUp(entry: SavedPageChat): void;
  updateAssistantDockVisibility(): void;
  /** Makes the page the active one, with the current task's conversation beside it. */
  activateTaskConversationView(pageId: string): void;
  /** Makes the page the active one, with its own conversation. Null: a page that doesn't exist yet. */
  activateBrowserAssistantThread(pageId: string | null, activation?: PageChatActivation): void;
  /** Shows the conversation of the page that is active already, or of Home. */
  restoreBrowserAssistantThread(pageId: string | null, activation: PageChatActivation): void;
  /** The page shows another address. True when its conversation has gone along to another site. */
  followNavigation(pageId: string, url: string): boolean;
  /** Lets a conversation that isn't working go on beside another page of its site; false when there is none. */
  carryPageChatTo(page: PageListEntry): boolean;
  /** For pages that have no site to remember it by. */
  rememberPanelOpen(open: boolean): void;
  /** Forgets a closed page's conversation, or keeps it under `keepForUrl`. Gives its thread id if it was private. */
  releasePageChat(pageId: string, options?: { readonly keepForUrl?: string | undefined }): string;
  /** Gives a reopened page the conversation that was kept for its address, or what is kept under its former id. */
  reopenPageChat(pageId: string, url: string, formerId?: string): void;
  /** Puts the text into the page chat's field and sends it. */
  askPageChat(text: string): void;
  focusComposer(): void;
  restoreBrowserAssistantWidthPreference(): void;
}

export type SavedPageChat = TaskTabSnapshot & { readonly id: string };

export interface AssistantOperations extends PageOwnership, ChatPane, PageChatOperations {}
