import type { TabState } from '#shared/tabs/pages.ts';
import type { SurfacePresentation, SurfaceResult, ViewBounds } from '#shared/tabs/surface.ts';
import type { HostBridge } from '../../globals/host.ts';
import type { TabDocumentKind } from '../../globals/workspace-state.ts';

/** Counts presentations: work that began under an epoch goes on only while that is the current one. */
export interface BrowserPresentation {
  begin(): number;
  invalidate(): number;
  /** Null after `invalidate`, until the next presentation begins. */
  current(): number | null;
  isCurrent(epoch: number | null | undefined): boolean;
}

/** "error" and "agent-builder" are presented without becoming the selected document. */
export type PresentedKind = TabDocumentKind | 'error' | 'agent-builder';

export interface SurfaceRequest {
  /** A host page id, a task's address or the id of the Home tab. */
  readonly tabId: string;
  readonly documentKind?: PresentedKind;
  readonly mode?: 'native' | 'renderer';
}

/** One request of this page for the content area. */
export interface SurfaceTransition extends Required<SurfaceRequest> {
  readonly epoch: number;
  /** Empty without a host. */
  token: string;
  settled: boolean;
}

export interface NativeCommitOptions {
  readonly tabId?: string;
  /** The content area as it stands, when left out. */
  readonly bounds?: ViewBounds;
  /** False presents the page hidden, also when no overlay is open. */
  readonly resumeOverlay?: boolean;
  readonly focus?: boolean;
}

/** The page that came on screen. Only its id is known when the host said nothing of it. */
export type CommittedPage = Pick<TabState, 'id'> & Partial<TabState>;

/**
 * The place in the window where tabs are shown. It agrees with the host on which document gets paint and input there.
 * What was overtaken answers null or false.
 */
export interface BrowserSurface {
  readonly committed: SurfacePresentation | null;
  readonly transition: SurfaceTransition | null;
  begin(request: SurfaceRequest): Promise<SurfaceTransition | null>;
  isCurrent(transition: SurfaceTransition | null | undefined): boolean;
  isPending(filter?: Partial<SurfaceRequest>): boolean;
  commitNative(
    transition: SurfaceTransition,
    pageId: string,
    options?: NativeCommitOptions,
  ): Promise<CommittedPage | null>;
  commitRenderer(transition: SurfaceTransition): Promise<boolean>;
  presentNative(
    pageId: string,
    options?: NativeCommitOptions & Pick<SurfaceRequest, 'documentKind'>,
  ): Promise<CommittedPage | null>;
  presentRenderer(request: Omit<SurfaceRequest, 'mode'>): Promise<boolean>;
  /** Hides the page behind something that this page draws. */
  suspend(reason?: string): Promise<Partial<SurfaceResult> | null>;
  clearOverlay(): Promise<unknown>;
  /** Gives the page that is back; null when none was hidden. */
  resume(options?: { readonly focus?: boolean }): Promise<TabState | null>;
  resize(pageId: string, bounds?: ViewBounds): Promise<boolean>;
  /** Gives the current request up when none is named. Its epoch stays. */
  cancel(transition?: SurfaceTransition | null): Promise<boolean>;
  /** Whatever is on its way to the screen no longer gets there. */
  invalidate(): void;
  acceptNativeCommit(state: SurfacePresentation): boolean;
  dispose(): void;
}

export interface BrowserSurfaceOptions {
  readonly bridge: HostBridge | undefined;
  readonly presentation: BrowserPresentation;
  readonly bounds: () => ViewBounds;
  readonly isOverlayBlocking?: () => boolean;
  /** Whether the person is writing where no page may take the keyboard away. */
  readonly keepsKeyboard?: () => boolean;
  /** Once for every commit, whoever asked for it. */
  readonly onCommitted?: (surface: SurfacePresentation, by: 'page' | 'host') => void;
}

export interface BrowserPresentationGlobal {
  readonly BrowserPresentationController: new () => BrowserPresentation;
}

export interface BrowserSurfaceGlobal {
  readonly BrowserSurfaceController: new (options: BrowserSurfaceOptions) => BrowserSurface;
}
