/*
 * Holds one frozen snapshot and replaces it whole on a change, after which the listeners get the
 * new one. The setters and tab methods all end in update(), which alone decides whether anything
 * changed and moves the counters. A tab's document is kept by id in tabDocuments, while the
 * snapshot's top-level fields mirror the document on screen, so methods that touch the selected
 * tab write both in one patch. Shell phases, task exits and restores hand out a number when they
 * begin, and only that number ends them.
 */
import { textOf } from '#shared/checks.ts';
import type {
  CommittedSurface,
  TabDocument,
  TabSelectionOptions,
  WorkspaceSnapshot,
  WorkspaceState,
} from '../../contracts/globals/workspace-state.ts';
import {
  choiceOr,
  committedTabDocument,
  createTabDocument,
  isSameTabDocument,
  workspacePresentation,
} from './tab-document.ts';

type Patch = Partial<WorkspaceSnapshot>;
type Listener = (snapshot: WorkspaceSnapshot) => void;

const SELECTION_FIELDS = ['activeSpaceId', 'selectedTabId', 'selectedTabDocumentKind'] as const;

/**
 * Every store starts from this same object, and freezing it doesn't freeze the two maps inside.
 * They must be copied before a change, or one store's tabs would show up in another.
 */
const INITIAL: WorkspaceSnapshot = Object.freeze({
  revision: 0,
  selectionEpoch: 0,
  activeSpaceId: null,
  primaryNavigation: 'home',
  todoQueueCollapsed: true,
  taskHistoryOpen: false,
  historyTaskChromeOpen: false,
  controlCenterMode: 'closed',
  taskSwitcherCollapsed: false,
  taskExitTransitionId: 0,
  taskRestorePending: false,
  shellPhase: '',
  selectedTabId: '',
  selectedTabDocumentKind: '',
  browserDocumentOwner: 'none',
  browserReturnSurface: 'home',
  tabDocuments: new Map(),
  pendingTabId: '',
  selectedTabBySpace: new Map(),
});

/**
 * The page's one record of what is selected. Work that waits marks itself with a lease, so that what comes
 * back late never clears the mark of something newer.
 */
export class WorkspaceStateStore implements WorkspaceState {
  #current = INITIAL;
  readonly #listeners = new Set<Listener>();
  /**
   * Leases of the restores still under way. Several may overlap, so a single flag could not tell
   * when the last one ends.
   */
  readonly #restores = new Set<number>();
  #lastRestore = 0;
  /**
   * The lease that may still end the shell phase, or 0 when none may.
   */
  #phaseLease = 0;
  /**
   * Only counts up, so an old lease can't equal a later one.
   */
  #lastPhaseLease = 0;

  snapshot(): WorkspaceSnapshot {
    return this.#current;
  }

  /**
   * Returns the current snapshot itself when no field in the patch differs, so callers can compare
   * by identity. Values are compared by reference: a map counts as changed when it is another map,
   * even with equal entries.
   */
  update(patch: Patch): WorkspaceSnapshot {
    const current = this.#current;
    // Changing several selection fields at once still moves the epoch by one. Selecting the same
    // tab with another return surface raises the revision but not the epoch.
    const selects = SELECTION_FIELDS.some(
      (field) => Object.hasOwn(patch, field) && patch[field] !== current[field],
    );
    // The derived fields come after the patch, so a caller can't set the counters or claim a
    // pending restore that the lease set doesn't hold.
    const next: WorkspaceSnapshot = Object.freeze({
      ...current,
      ...patch,
      taskRestorePending: this.#restores.size > 0,
      revision: current.revision + 1,
      selectionEpoch: current.selectionEpoch + (selects ? 1 : 0),
    });
    // Looks only at the patch's own keys. The revision in next is already one higher, so comparing
    // all fields would find a change every time.
    const changed = (Object.keys(patch) as (keyof WorkspaceSnapshot)[]).some(
      (key) => next[key] !== current[key],
    );
    if (!changed) return current;

    // Stored before the listeners run, so one that calls snapshot() gets the new state. They are
    // copied first, so that subscribing or unsubscribing during the round doesn't alter who is
    // told.
    this.#current = next;
    for (const listener of [...this.#listeners]) listener(next);
    return next;
  }

  subscribe(listener: Listener): () => void {
    if (typeof listener !== 'function') throw new TypeError('Workspace listener must be a function.');
    this.#listeners.add(listener);
    return () => {
      this.#listeners.delete(listener);
    };
  }

  presentation() {
    return workspacePresentation(this.#current);
  }

  activateSpace(spaceId: unknown) {
    return this.update({ activeSpaceId: textOf(spaceId) || null });
  }

  setPrimaryNavigation(destination: unknown) {
    return this.update({ primaryNavigation: choiceOr(['home', 'tasks'], destination, '') });
  }

  setTodoQueueCollapsed(collapsed: unknown) {
    return this.update({ todoQueueCollapsed: Boolean(collapsed) });
  }

  setTaskHistoryOpen(open: unknown) {
    return this.update({ taskHistoryOpen: Boolean(open) });
  }

  setHistoryTaskChromeOpen(open: unknown) {
    return this.update({ historyTaskChromeOpen: Boolean(open) });
  }

  setControlCenterMode(mode: unknown) {
    return this.update({ controlCenterMode: choiceOr(['persistent', 'popover'], mode, 'closed') });
  }

  setTaskSwitcherCollapsed(collapsed: unknown) {
    return this.update({ taskSwitcherCollapsed: Boolean(collapsed) });
  }

  setPendingTab(tabId: unknown) {
    return this.update({ pendingTabId: textOf(tabId) });
  }

  setShellPhase(phase: unknown) {
    // Takes the right to end the phase away from whoever began it with a lease, even when the
    // phase stays the same.
    this.#phaseLease = 0;
    return this.update({ shellPhase: choiceOr(['task_launch', 'workflow_teaching'], phase, '') });
  }

  /**
   * A phase other than task_launch is stored as empty, yet still gets a lease and voids the one
   * before.
   */
  beginShellPhase(phase: unknown) {
    this.#phaseLease = ++this.#lastPhaseLease;
    this.update({ shellPhase: phase === 'task_launch' ? phase : '' });
    return this.#lastPhaseLease;
  }

  finishShellPhase(lease: number) {
    // The check for 0 matters because 0 also stands for no lease and would otherwise match. A
    // successful finish resets the lease, so a second one with the same number gives false.
    if (!lease || lease !== this.#phaseLease) return false;
    this.setShellPhase('');
    return true;
  }

  beginTaskExit() {
    // One exit at a time: 0 tells the caller that another is under way and that it holds nothing
    // to finish.
    if (this.#current.taskExitTransitionId) return 0;
    // Storing the id raises the revision to that same number, so a later exit gets a higher one.
    // At revision 4 the id is 5, and the next exit after this one gets at least 7.
    const transitionId = this.#current.revision + 1;
    this.update({ taskExitTransitionId: transitionId });
    return transitionId;
  }

  finishTaskExit(transitionId: number) {
    if (!transitionId || transitionId !== this.#current.taskExitTransitionId) return false;
    this.update({ taskExitTransitionId: 0 });
    return true;
  }

  beginTaskRestore() {
    const lease = ++this.#lastRestore;
    this.#restores.add(lease);
    this.#tellRestores();
    return lease;
  }

  finishTaskRestore(lease: number) {
    // A lease that was finished or cancelled is no longer in the set, so a late return changes
    // nothing.
    if (!this.#restores.delete(lease)) return false;
    this.#tellRestores();
    return true;
  }

  cancelTaskRestores() {
    if (this.#restores.size === 0) return false;
    this.#restores.clear();
    this.#tellRestores();
    return true;
  }

  /** With an empty id this is about the document on screen, whichever tab it belongs to. */
  setTabDocument(tabId: string, patch: Partial<TabDocument>) {
    const { selectedTabId, tabDocuments } = this.#current;
    // An unknown tab starts from the default document. If the patch leaves it equal to that, the
    // next check returns early and no entry is made.
    const known = tabId ? (tabDocuments.get(tabId) ?? createTabDocument()) : this.#selectedDocument();
    const next = createTabDocument({ ...known, ...patch });
    if (isSameTabDocument(known, next)) return this.#current;
    // Spreading an empty string or false adds no fields, so each part of the patch appears only
    // when its condition holds.
    return this.update({
      ...(tabId && { tabDocuments: withEntry(tabDocuments, tabId, next) }),
      ...((!tabId || tabId === selectedTabId) && mirrorOf(next)),
    });
  }

  setBrowserDocumentOwner(
    owner: unknown,
    { returnSurface, tabId = this.#current.selectedTabId }: { returnSurface?: string; tabId?: string } = {},
  ) {
    const patch = {
      browserDocumentOwner: owner,
      ...(returnSurface && { browserReturnSurface: returnSurface }),
    };
    // Reduced to the given fields, so that leaving out returnSurface keeps the tab's present one.
    return this.setTabDocument(tabId, createTabDocumentPart(patch));
  }

  setBrowserReturnSurface(
    surface: unknown,
    { tabId = this.#current.selectedTabId }: { tabId?: string } = {},
  ) {
    return this.setTabDocument(tabId, createTabDocumentPart({ browserReturnSurface: surface }));
  }

  forgetTab(tabId: string) {
    const { tabDocuments, selectedTabBySpace, selectedTabId } = this.#current;
    if (!tabId || !tabDocuments.has(tabId)) return this.#current;
    // The tab goes from the documents and from each space that remembered it in one update, so
    // listeners never see it half removed.
    return this.update({
      tabDocuments: new Map([...tabDocuments].filter(([id]) => id !== tabId)),
      selectedTabBySpace: new Map([...selectedTabBySpace].filter(([, id]) => id !== tabId)),
      ...(tabId === selectedTabId && { selectedTabId: '', ...mirrorOf(createTabDocument()) }),
    });
  }

  /** A tab goes on under another id, as when a page becomes the page of a task. */
  transferTabDocument(sourceId: string, targetId: string, patch: Partial<TabDocument> = {}) {
    const { tabDocuments, selectedTabBySpace, selectedTabId } = this.#current;
    const source = tabDocuments.get(sourceId);
    const target = tabDocuments.get(targetId);
    const nothingToMove = !source && !target && Object.keys(patch).length === 0;
    if (!sourceId || !targetId || sourceId === targetId || nothingToMove) return this.#current;

    // Later spreads win: the source's fields replace the target's, and the patch replaces both.
    const moved = createTabDocument({ ...target, ...source, ...patch });
    const documents = withEntry(tabDocuments, targetId, moved);
    // Changes only the copy just made by withEntry, which no snapshot holds yet.
    documents.delete(sourceId);
    const nextSelected = selectedTabId === sourceId ? targetId : selectedTabId;
    return this.update({
      tabDocuments: documents,
      selectedTabId: nextSelected,
      selectedTabBySpace: new Map(
        [...selectedTabBySpace].map(([space, id]) => [space, id === sourceId ? targetId : id]),
      ),
      ...(nextSelected === targetId && mirrorOf(moved)),
    });
  }

  commitSurfacePresentation(surface: CommittedSurface, spaceId?: string | null) {
    const document = committedTabDocument(surface);
    if (!document) return this.#current;
    return this.selectTab(textOf(surface.committedTabId), spaceId, document);
  }

  selectTab(
    tabId: string,
    spaceId: string | null = this.#current.activeSpaceId,
    { clearPending = true, ...given }: TabSelectionOptions = {},
  ) {
    const { selectedTabId, tabDocuments, selectedTabBySpace, pendingTabId } = this.#current;
    // A field passed as undefined would otherwise overwrite what is known of the tab.
    const stated = Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined));
    const document = createTabDocument({ ...tabDocuments.get(tabId), ...stated });
    const space = textOf(spaceId);

    // An empty tab or space has nothing to record, so it counts as remembered and doesn't force an
    // update.
    const isRemembered = !tabId || !space || selectedTabBySpace.get(space) === tabId;
    const isSettled = !clearPending || !pendingTabId;
    const isShown = tabId === selectedTabId && isSameTabDocument(document, this.#selectedDocument());
    if (isShown && isRemembered && isSettled) return this.#current;

    // The space only gets its tab recorded here; activeSpaceId stays as it is, even when another
    // space was given.
    return this.update({
      selectedTabId: tabId,
      ...mirrorOf(document),
      ...(tabId && { tabDocuments: withEntry(tabDocuments, tabId, document) }),
      ...(clearPending && { pendingTabId: '' }),
      ...(tabId && space && { selectedTabBySpace: withEntry(selectedTabBySpace, space, tabId) }),
    });
  }

  rememberedTab(spaceId: string | null = this.#current.activeSpaceId) {
    return this.#current.selectedTabBySpace.get(textOf(spaceId)) ?? '';
  }

  rememberTab(spaceId: string, tabId: string) {
    return this.update({ selectedTabBySpace: withEntry(this.#current.selectedTabBySpace, spaceId, tabId) });
  }

  #selectedDocument(): TabDocument {
    // Reverses mirrorOf. The snapshot keeps the kind under a longer name, so it has to be handed
    // over separately.
    return createTabDocument({ ...this.#current, documentKind: this.#current.selectedTabDocumentKind });
  }

  #tellRestores() {
    this.update({ taskRestorePending: this.#restores.size > 0 });
  }
}

/** A part of a tab's document: the given fields, each brought to a value that it may have. */
function createTabDocumentPart(fields: Partial<Record<keyof TabDocument, unknown>>): Partial<TabDocument> {
  const document = createTabDocument(fields);
  // Without this filter the defaults of fields nobody gave would overwrite the tab's own values
  // when merged.
  return Object.fromEntries(Object.entries(document).filter(([field]) => Object.hasOwn(fields, field)));
}

function mirrorOf(document: TabDocument): Patch {
  return {
    selectedTabDocumentKind: document.documentKind,
    browserDocumentOwner: document.browserDocumentOwner,
    browserReturnSurface: document.browserReturnSurface,
  };
}

function withEntry<Value>(map: ReadonlyMap<string, Value>, key: string, value: Value): Map<string, Value> {
  // Snapshots already handed out share the old map, so it is copied and never altered. The new
  // reference is also what lets update() see a change.
  return new Map(map).set(key, value);
}
