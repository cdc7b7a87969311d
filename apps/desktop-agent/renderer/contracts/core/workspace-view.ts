/** What the islands read of the page's workspace state. Absent fields count as their quiet state. */
export interface WorkspaceView {
  /** Null for the General Space. */
  readonly activeSpaceId?: string | null;
  readonly todoQueueCollapsed?: boolean;
  readonly controlCenterMode?: 'closed' | 'persistent' | 'popover';
  readonly primaryNavigation?: 'home' | 'tasks' | '';
}

export interface WorkspaceViewSource {
  snapshot(): WorkspaceView | null | undefined;
  subscribe(listener: () => void): () => void;
}

export interface WorkspaceViewFeature {
  /** Binds the page's workspace store; without one the islands show the default view. */
  configureState(store?: WorkspaceViewSource | null): void;
}
