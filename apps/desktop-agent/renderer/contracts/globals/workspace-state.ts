export type TabDocumentKind = 'home' | 'internal' | 'task' | 'web' | 'workspace';
export type BrowserDocumentOwner = 'none' | 'direct' | 'task';
export type BrowserReturnSurface = 'home' | 'task';

/** What a tab shows, who owns its browser document, and where leaving that document leads. */
export interface TabDocument {
  readonly documentKind: TabDocumentKind | '';
  readonly browserDocumentOwner: BrowserDocumentOwner;
  readonly browserReturnSurface: BrowserReturnSurface;
}

export interface WorkspaceSnapshot {
  readonly revision: number;
  /** Moves when another Space, tab or kind of document is selected. */
  readonly selectionEpoch: number;
  readonly activeSpaceId: string | null;
  readonly primaryNavigation: 'home' | 'tasks' | '';
  readonly todoQueueCollapsed: boolean;
  readonly taskHistoryOpen: boolean;
  /** A task that has no page of its own is drawn by this page. */
  readonly historyTaskChromeOpen: boolean;
  readonly controlCenterMode: 'closed' | 'persistent' | 'popover';
  readonly taskSwitcherCollapsed: boolean;
  readonly taskExitTransitionId: number;
  readonly taskRestorePending: boolean;
  readonly shellPhase: 'task_launch' | 'workflow_teaching' | '';
  /** A host page id, a task's address or the id of the Home tab. */
  readonly selectedTabId: string;
  readonly selectedTabDocumentKind: TabDocument['documentKind'];
  readonly browserDocumentOwner: BrowserDocumentOwner;
  readonly browserReturnSurface: BrowserReturnSurface;
  readonly tabDocuments: ReadonlyMap<string, TabDocument>;
  readonly pendingTabId: string;
  readonly selectedTabBySpace: ReadonlyMap<string, string>;
}

export interface WorkspacePresentation {
  readonly browserDocumentOwner: BrowserDocumentOwner;
  readonly browserReturnSurface: BrowserReturnSurface;
  readonly taskOwnsBrowserDocument: boolean;
  readonly directBrowserOwnsDocument: boolean;
  readonly taskRestorePending: boolean;
  readonly mainSurfaceHidden: boolean;
}

/** A surface that really receives paint and input, as the host reports it. */
export interface CommittedSurface {
  readonly committedTabId?: string;
  readonly documentKind?: string;
  readonly nativePageId?: string | null;
}

export interface TabSelectionOptions extends Partial<TabDocument> {
  readonly clearPending?: boolean;
}

/** Which tab is selected and how the shell stands. Every change tells all listeners at once. */
export interface WorkspaceState {
  snapshot(): WorkspaceSnapshot;
  update(patch: Partial<WorkspaceSnapshot>): WorkspaceSnapshot;
  subscribe(listener: (snapshot: WorkspaceSnapshot) => void): () => void;
  presentation(): WorkspacePresentation;

  activateSpace(spaceId: unknown): WorkspaceSnapshot;
  setPrimaryNavigation(destination: unknown): WorkspaceSnapshot;
  setTodoQueueCollapsed(collapsed: unknown): WorkspaceSnapshot;
  setTaskHistoryOpen(open: unknown): WorkspaceSnapshot;
  setHistoryTaskChromeOpen(open: unknown): WorkspaceSnapshot;
  setControlCenterMode(mode: unknown): WorkspaceSnapshot;
  setTaskSwitcherCollapsed(collapsed: unknown): WorkspaceSnapshot;
  setPendingTab(tabId: unknown): WorkspaceSnapshot;

  setShellPhase(phase: unknown): WorkspaceSnapshot;
  /** Gives the lease that alone may finish the phase. */
  beginShellPhase(phase: unknown): number;
  finishShellPhase(lease: number): boolean;
  /** 0 while another exit is under way. */
  beginTaskExit(): number;
  finishTaskExit(transitionId: number): boolean;
  beginTaskRestore(): number;
  finishTaskRestore(lease: number): boolean;
  cancelTaskRestores(): boolean;

  setTabDocument(tabId: string, patch: Partial<TabDocument>): WorkspaceSnapshot;
  forgetTab(tabId: string): WorkspaceSnapshot;
  transferTabDocument(sourceId: string, targetId: string, patch?: Partial<TabDocument>): WorkspaceSnapshot;
  setBrowserDocumentOwner(
    owner: unknown,
    options?: { readonly returnSurface?: string; readonly tabId?: string },
  ): WorkspaceSnapshot;
  setBrowserReturnSurface(surface: unknown, options?: { readonly tabId?: string }): WorkspaceSnapshot;

  commitSurfacePresentation(surface: CommittedSurface, spaceId?: string | null): WorkspaceSnapshot;
  selectTab(tabId: string, spaceId?: string | null, options?: TabSelectionOptions): WorkspaceSnapshot;
  rememberedTab(spaceId?: string | null): string;
  /** Selects nothing: the tab is the one to come back to in that Space. */
  rememberTab(spaceId: string, tabId: string): WorkspaceSnapshot;
}

export interface WorkspaceStateGlobal {
  readonly WorkspaceStateStore: new () => WorkspaceState;
  readonly TAB_DOCUMENT_KINDS: Readonly<
    Record<'HOME' | 'INTERNAL' | 'TASK' | 'WEB' | 'WORKSPACE', TabDocumentKind>
  >;
  readonly BROWSER_DOCUMENT_OWNERS: Readonly<Record<'NONE' | 'DIRECT' | 'TASK', BrowserDocumentOwner>>;
  workspacePresentation(snapshot?: Partial<WorkspaceSnapshot> | null): WorkspacePresentation;
}
