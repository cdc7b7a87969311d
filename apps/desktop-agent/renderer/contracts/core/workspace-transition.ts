export type WorkspaceCloseDestination = 'browser' | 'home' | 'task';

export interface BrowserPageCloseFacts {
  readonly remainingPageCount?: number;
  readonly hasTaskState?: boolean;
  readonly originatingTaskId?: string;
}

export interface BrowserPageCloseDecision {
  readonly destination: WorkspaceCloseDestination;
  readonly resetTask: boolean;
}

export interface WorkspaceTransitionFeature {
  /** Where the workspace goes when the user closes a browser page. */
  resolveBrowserPageClose(facts?: BrowserPageCloseFacts): BrowserPageCloseDecision;
}
