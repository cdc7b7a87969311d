import type { AreaContract, Done } from '../contracts/area-contract.ts';
import type { ClosedTabSnapshot } from '../tabs/pages.ts';
import type { ZoomAction } from '../tabs/requests.ts';
import type { InternalAction, InternalActionResult, InternalDocumentAction } from './internal-actions.ts';
import type { Edges, TabDropHint, TabGeometry, TearOffResult } from './tear-off.ts';

export interface WindowsContract extends AreaContract {
  methods: {
    closeWindow(): Done;
    /** Closes a window whose last tab has left it. The application's last window stays. */
    closeEmptyWindow(): Done & { readonly reason?: string };
    /** Begins to drag a tab out of its strip, which lies at `stripRect` of the page. */
    beginTabTearOff(id: string, stripRect: Edges, tabGeometry: TabGeometry | null): TearOffResult;
    /**
     * Ends the drag at this point of the screen, or with the tab back in its window. Answered when the tab is where it
     * belongs.
     */
    endTabTearOff(point: { readonly x: number; readonly y: number } | 'stay' | null): TearOffResult;
    /** Minimizes the window. macOS cannot do that in full screen. */
    minimizeWindow(): Done & { readonly reason?: 'full_screen' };
    /**
     * Turns full screen on or off on macOS, and elsewhere maximizes the window or gives it back its size. The answer
     * has the new state.
     */
    toggleMaximizeWindow(): Done & { readonly fullScreen?: boolean; readonly maximized?: boolean };
    getWindowState(): WindowStateMessage;
    /** Gives the window the size of the first-run card, or its own size back. */
    setOnboardingWindow(onboarding: boolean): Done;
    /** Opens a web address in the system's default browser. */
    openExternalUrl(url: string): Done & { readonly error?: string };
    /** Opens a service's sign-in page as the selected tab. */
    openAuthorizationUrl(url: string): Done & { readonly pageId?: string; readonly error?: string };
    /** Does what an internal document asks of the window. Fails, with a message to show, for what it refuses. */
    internalAction(action: InternalAction): InternalActionResult;
  };
  events: {
    windowState: WindowStateMessage;
    tabDropHint: TabDropHint;
    /** A tab was dropped at this place of the strip. Comes before the list that brings it. */
    tabDrop: { readonly pageId: string; readonly x: number };
    internalDocumentAction: InternalDocumentAction;

    // What the person asked for with a key or in the menu.
    newTab: undefined;
    newIncognitoTab: undefined;
    newTask: undefined;
    newPrivateTask: undefined;
    reopenTab: ClosedTabSnapshot;
    tabCommand: TabCommand;
    openInternalDocument: { readonly url: string; readonly title: string };
    /** Escape was pressed in a tab. */
    exitFullscreen: undefined;

    // What the application was asked to open from outside. The page holds each until it is listened to.
    /** A web address or the `file:` address of a local page. */
    openExternalUrl: string;
    openHome: undefined;
    openWorkflowDeepLink: { readonly slug: string };
    openAgentDeepLink: { readonly id: string };
    openReferralDeepLink: { readonly code: string };
  };
}

export interface WindowStateMessage {
  readonly fullScreen: boolean;
  readonly focused: boolean;
  /** The window's own page has the keyboard, not one of its tabs. */
  readonly shellFocused: boolean;
}

/** A key for the tab strip. `last` is the ninth key, which means the last tab however many there are. */
export type TabCommand =
  | { readonly action: 'close' | 'reopen' | 'search' }
  | { readonly action: 'cycle' | 'reorder'; readonly offset: 1 | -1 }
  | { readonly action: 'select-index'; readonly index: number; readonly last: boolean }
  /** Of what the window's own page draws: Home, tasks. */
  | { readonly action: 'zoom'; readonly zoom: ZoomAction };
