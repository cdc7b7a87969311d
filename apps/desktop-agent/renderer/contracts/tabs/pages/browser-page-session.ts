import type { HostPage } from '../../globals/task-tabs.ts';
import type { ObservableStore } from '../../observable.ts';

/** What the browser area shows and is doing. */
export interface BrowserPageSessionSnapshot {
  /** Moves with every workspace navigation; what began before it gives up. */
  readonly workspaceNavigationEpoch: number;
  readonly browserOverlayEpoch: number;
  readonly browserViewSuspendedForOverlay: boolean;
  readonly browserPanelVisible: boolean;
  readonly directBrowseMode: boolean;
  readonly activeBrowserViewId: string | null;
  readonly activeBrowserIncognito: boolean;
  readonly currentBrowserUrl: string;
  readonly openBrowserPageState: readonly HostPage[];
  readonly homeTabClosed: boolean;
  readonly homeTabMinimized: boolean;
}

/** What outlives single snapshots. */
export interface BrowserPageResources {
  /** Executions whose sign-in page is open already. */
  readonly browserPreparedExecutions: WeakSet<object>;
  /** The task that a sign-in page leads back to when it closes, by the id of the page. */
  readonly browserLinkReturnTasks: Map<string, string>;
}

export interface BrowserPageSessionState extends ObservableStore<BrowserPageSessionSnapshot> {
  readonly resources: BrowserPageResources;
  setBrowserPanelVisible(visible: unknown): void;
  isBrowserPanelVisible(): boolean;
}

export interface BrowserPageSessionFeature {
  createState(): BrowserPageSessionState;
}
