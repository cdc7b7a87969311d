/*
 * Holds one record per open task and links it to at most one native page of the host. Records are
 * created by open, or by reconcileNativePages when the host lists a page for a task that has no
 * tab yet. The link is kept twice, as nativeId on the record and in the page owners, and #give and
 * unbindNative change both sides together. Snapshots, presentation and addresses are stored on the
 * record, and some setters tell the snapshot listeners. A transfer of a page runs from
 * beginNativeOwnershipTransfer over bindBrowserContext to endNativeOwnershipTransfer.
 */
import { isRecord, listOf, textOf } from '#shared/checks.ts';
import type { ClosedTabSnapshot } from '#shared/tabs/pages.ts';
import { taskAddress, taskIdOfAddress } from '#shared/tasks/task-address.ts';
import type { TaskPresentationContract } from '#shared/turns/history.ts';
import type {
  ExecutionPageAction,
  ExecutionPageCallbacks,
  HostPage,
  ReopenTarget,
  TaskAgentDocument,
  TaskTabCollection,
  TaskTabCollectionOptions,
  TaskTabOptions,
  TaskTabRecord,
  TaskTabSnapshot,
} from '../../contracts/globals/task-tabs.ts';
import { createPageOwners } from './page-owners.ts';

const WEB_ADDRESS = /^https?:\/\//i;

/**
 * The open task tabs of this page. They don't outlive it: after a reload the first list of the host's pages
 * brings back the tabs of the tasks that own one.
 */
export class TaskTabs implements TaskTabCollection {
  readonly #tabs = new Map<string, TaskTabRecord>();
  readonly #owners = createPageOwners();
  readonly #listeners = new Set<(taskId: string) => void>();
  readonly #parseAgentDocumentUrl: NonNullable<TaskTabCollectionOptions['parseAgentDocumentUrl']>;
  readonly #onOwnershipChange: TaskTabCollectionOptions['onOwnershipChange'];

  constructor({ parseAgentDocumentUrl, onOwnershipChange }: TaskTabCollectionOptions = {}) {
    // Without a parser no address names an agent document, and setAgentDocument accepts none.
    this.#parseAgentDocumentUrl = parseAgentDocumentUrl ?? (() => null);
    this.#onOwnershipChange = onOwnershipChange;
  }

  subscribeSnapshots(listener: (taskId: string) => void) {
    this.#listeners.add(listener);
    return () => {
      this.#listeners.delete(listener);
    };
  }

  notifySnapshot(taskId: string) {
    // Goes over a copy, so a listener added during the round is not called for this change.
    for (const listener of [...this.#listeners]) listener(taskId);
  }

  url(taskId: string) {
    return taskAddress(taskId);
  }

  documentUrl(taskId: string) {
    return this.get(taskId)?.url ?? taskAddress(taskId);
  }

  /** A question about a website shows the site's address rather than its own. */
  addressValue(taskId: string) {
    const tab = this.get(taskId);
    if (tab?.presentation?.kind === 'websiteQuestion') return tab.browserContext?.url ?? '';
    return this.documentUrl(taskId);
  }

  taskId(value: unknown) {
    const address = textOf(value);
    // The agent document's address is tried first; a plain task address is the fallback.
    return this.#parseAgentDocumentUrl(address)?.taskId || taskIdOfAddress(address);
  }

  /**
   * Opens a task or renews its record. An option that is undefined keeps the known value, while
   * null or false replaces it. The title is not inherited: without one it becomes "Task". An empty
   * id opens nothing.
   */
  open(taskId: string, title?: string, options: TaskTabOptions = {}) {
    if (!taskId) return undefined;
    const known = this.#tabs.get(taskId);
    // A new object each time, so a record fetched earlier no longer follows the tab. Only the
    // session keeps its identity. A new tab starts with its chat open, since an unknown chatOpen
    // is not false.
    const tab: TaskTabRecord = {
      ...known,
      id: taskAddress(taskId),
      url: known?.agentDocument?.url ?? taskAddress(taskId),
      taskId,
      title: title || 'Task',
      incognito:
        options.privateSession === undefined ? (known?.incognito ?? false) : options.privateSession === true,
      spaceId: options.spaceId === undefined ? (known?.spaceId ?? null) : options.spaceId,
      presentation: options.presentation === undefined ? (known?.presentation ?? null) : options.presentation,
      session: known?.session ?? { interactionEpoch: 0 },
      chatOpen: options.chatOpen ?? known?.chatOpen !== false,
      cameWithPage: false,
    };
    const pageId = known?.nativeId ?? this.#owners.pageOf(taskId);
    if (pageId) tab.nativeId = pageId;
    // A known key keeps its place in the Map, so reopening does not change the order of pages().
    this.#tabs.set(taskId, tab);
    return tab;
  }

  setAgentDocument(taskId: string, document: TaskAgentDocument) {
    const tab = this.#tabs.get(taskId);
    const named = this.#parseAgentDocumentUrl(document?.url ?? '');
    // The address must name this very task and the document's own agent, otherwise the tab stays
    // as it was.
    if (!tab || named?.taskId !== taskId || named.agentId !== document.agentId) return undefined;

    // Work in progress holds the record already there: the same agent keeps it.
    const kept = tab.agentDocument?.agentId === document.agentId ? tab.agentDocument : undefined;
    tab.agentDocument = kept ? Object.assign(kept, document) : document;
    tab.url = tab.agentDocument.url;
    if (tab.snapshot) tab.snapshot = { ...tab.snapshot, agentDocument: tab.agentDocument };
    return tab.agentDocument;
  }

  setSnapshot(taskId: string, snapshot: TaskTabSnapshot | null) {
    const tab = this.#tabs.get(taskId);
    if (!tab) return;
    // Comes before the snapshot is stored: the document may be merged into the one already held,
    // and the snapshot must then refer to that same object.
    if (isAgentDocument(snapshot?.agentDocument)) this.setAgentDocument(taskId, snapshot.agentDocument);
    tab.snapshot =
      snapshot && tab.agentDocument ? { ...snapshot, agentDocument: tab.agentDocument } : snapshot;
    // Undefined leaves the presentation alone, null clears it. A null snapshot touches neither
    // this nor the chat.
    if (snapshot?.presentation !== undefined) tab.presentation = snapshot.presentation;
    if (typeof snapshot?.chatOpen === 'boolean') tab.chatOpen = snapshot.chatOpen;
    this.notifySnapshot(taskId);
  }

  /**
   * Changes a stored snapshot only. Without one the updater is not called, and an empty result
   * leaves everything as it is.
   */
  updateSnapshot(taskId: string, updater: (snapshot: TaskTabSnapshot) => TaskTabSnapshot | null | undefined) {
    const stored = this.#tabs.get(taskId)?.snapshot;
    const next = stored && updater(stored);
    if (!next) return null;
    this.setSnapshot(taskId, next);
    // Read again instead of returning `next`, because setSnapshot may have put the tab's own agent
    // document into it.
    return this.#tabs.get(taskId)?.snapshot ?? null;
  }

  setPresentation(taskId: string, contract: TaskPresentationContract | null) {
    const tab = this.#tabs.get(taskId);
    if (!tab) return null;
    tab.presentation = contract || null;
    if (contract && tab.snapshot) tab.snapshot = { ...tab.snapshot, presentation: contract };
    this.notifySnapshot(taskId);
    return tab.presentation;
  }

  presentation(taskId: string) {
    return this.#tabs.get(taskId)?.presentation ?? null;
  }

  session(taskId: string) {
    return this.#tabs.get(taskId)?.session ?? null;
  }

  /**
   * Mirrors the value into the snapshot, but doesn't tell the listeners.
   */
  setChatOpen(taskId: string, open: unknown) {
    const tab = this.#tabs.get(taskId);
    if (!tab) return undefined;
    tab.chatOpen = Boolean(open);
    if (tab.snapshot) tab.snapshot = { ...tab.snapshot, chatOpen: tab.chatOpen };
    return tab.chatOpen;
  }

  chatOpen(taskId: string) {
    return this.#tabs.get(taskId)?.chatOpen;
  }

  get(taskId: string | null | undefined) {
    return taskId ? this.#tabs.get(taskId) : undefined;
  }

  pages() {
    return [...this.#tabs.values()];
  }

  /**
   * Forgets the tab and its claim on a page. The page itself is left alone, and onOwnershipChange
   * is not called.
   */
  close(taskId: string) {
    this.#owners.releaseTask(taskId);
    this.#tabs.delete(taskId);
  }

  attachNative(taskId: string, pageId: string) {
    return this.bindBrowserContext(taskId, pageId);
  }

  /**
   * Links a page and its address to an open tab. An empty page id keeps the page the tab has, and
   * an empty address keeps the address.
   */
  bindBrowserContext(taskId: string, pageId: string, url = '') {
    const tab = this.#tabs.get(taskId);
    if (!tab) return undefined;
    const bound = pageId || tab.nativeId;
    if (bound) {
      // Has to be worked out before #give, which makes both sides agree. Binding the same page
      // again with a new address therefore reports nothing.
      const changed = tab.nativeId !== bound || this.#owners.ownerOf(bound) !== taskId;
      this.#give(tab, bound);
      if (changed) this.#onOwnershipChange?.({ taskId, nativeId: bound });
    }
    bindAddress(tab, url);
    return tab;
  }

  unbindNative(pageId: string) {
    // Looked up before the release, since the tab is found through the owner.
    const tab = this.forNative(pageId);
    this.#owners.release(pageId);
    if (tab?.nativeId === pageId) delete tab.nativeId;
    return tab;
  }

  beginNativeOwnershipTransfer(pageId: string) {
    if (!pageId) return;
    this.#owners.beginTransfer(pageId);
    // The former owner lets go at once, so the page belongs to nobody until it is bound again.
    this.unbindNative(pageId);
  }

  nativeOwnershipTransferPending(pageId: string) {
    return this.#owners.isInTransfer(pageId);
  }

  /**
   * The new owner has to be bound before this call for the confirmation to count. Without a
   * confirmed task, the host's next list decides.
   */
  endNativeOwnershipTransfer(pageId: string, confirmedTaskId = '') {
    this.#owners.endTransfer(pageId, confirmedTaskId);
  }

  ownerOfNative(pageId: string | null | undefined) {
    return pageId ? this.#owners.ownerOf(pageId) : '';
  }

  nativeIdFor(taskId: string) {
    return this.#tabs.get(taskId)?.nativeId ?? '';
  }

  /**
   * Takes a tab's address or the id of a page; the result is empty if it is neither.
   */
  resolveTaskId(tabOrPageId: string) {
    return this.taskId(tabOrPageId) || this.#owners.ownerOf(tabOrPageId);
  }

  reopenTarget(closed: Partial<ClosedTabSnapshot>): ReopenTarget {
    const taskId = textOf(closed.taskOwnerId).trim();
    // A page that belonged to a task is reopened through the task, and the rest of the closed tab
    // is not needed.
    if (taskId) return { kind: 'task', taskId };
    const { backgroundRetention, savedAppId, savedAppAccountId } = closed;
    const options = {
      taskContext: false,
      url: closed.url || 'about:blank',
      title: closed.title || 'New tab',
      spaceId: spaceOf(closed),
      savedAppLaunch: closed.savedAppLaunch === true,
      ...(backgroundRetention && { backgroundRetention }),
      ...(savedAppId && { savedAppId, savedAppAccountId }),
    };
    return { kind: 'browser', options };
  }

  /**
   * A task without a page may take this one, its own page is used again, and a different one does
   * not displace the page it has.
   */
  executionPageAction(taskId: string, pageId: string): ExecutionPageAction {
    const owned = this.nativeIdFor(taskId);
    if (!owned) return 'promote';
    return owned === pageId ? 'reuse' : 'retain-owned';
  }

  async resolveExecutionPage<State extends HostPage, Promoted = State>(
    taskId: string,
    state: State,
    { promote, onRetain }: ExecutionPageCallbacks<State, Promoted> = {},
  ) {
    const action = this.executionPageAction(taskId, state.id);
    if (action === 'reuse') return { action, state };
    if (action === 'retain-owned') {
      onRetain?.(state);
      return { action, state: null };
    }
    // The page is not bound to the task here; that remains with the callback or the caller.
    // Without a callback the state is null.
    const promoted = await promote?.({
      id: state.id,
      url: state.url || 'about:blank',
      title: state.title || 'Browser execution',
      preserveExistingPage: true,
      backgroundRetention: 'task',
      taskOwnerId: taskId,
    });
    return { action, state: promoted ?? null };
  }

  reconcileNativePages(pages: unknown) {
    const listed = hostPages(pages);
    // Pages that are gone are cleared first, so a task can take up another page from the same
    // list.
    for (const { pageId, taskId } of this.#owners.keepOnly(new Set(listed.map(({ id }) => id)))) {
      const tab = this.#tabs.get(taskId);
      // The tab has moved on to another page and keeps it.
      if (tab?.nativeId !== pageId) continue;
      delete tab.nativeId;
      // At a start the first window lists the pages of all others, until those are back.
      if (tab.cameWithPage && !tab.snapshot) this.close(taskId);
    }
    for (const page of listed) {
      const taskId = textOf(page.taskOwnerId).trim();
      // Skips pages without a task, and those whose listed owner is older than a transfer.
      if (!page.id || !taskId || !this.#owners.accepts(page, taskId)) continue;
      const tab = this.#tabs.get(taskId) ?? this.#openForPage(taskId, page);
      // Only web addresses replace what the tab remembers, so a page that is blank for the moment
      // doesn't wipe it.
      if (tab && WEB_ADDRESS.test(page.url ?? '')) bindAddress(tab, page.url);
      // Calls #give directly, so ownership learned from the host's list is not reported through
      // onOwnershipChange.
      if (tab) this.#give(tab, page.id);
    }
  }

  syncNativePageSpaces(pages: unknown) {
    for (const page of hostPages(pages)) {
      const tab = this.forNative(page.id);
      // A private tab keeps the space it was opened with.
      if (tab && !tab.incognito) tab.spaceId = spaceOf(page);
    }
  }

  /**
   * Prefers the page that the tab holds, and falls back to one that the host lists under the task.
   */
  restorableNativePage(taskId: string, pages: unknown) {
    const listed = hostPages(pages);
    return (
      listed.find(({ id }) => id === this.nativeIdFor(taskId)) ??
      listed.find(({ taskOwnerId }) => taskOwnerId === taskId)
    );
  }

  forNative(pageId: string) {
    return this.get(this.#owners.ownerOf(pageId));
  }

  #openForPage(taskId: string, page: HostPage) {
    const tab = this.open(taskId, page.taskTitle || page.title, {
      privateSession: page.incognito === true,
      spaceId: spaceOf(page),
    });
    // Set after open, which resets the mark. Any later open by somebody clears it, and the tab
    // then outlives its page.
    if (tab) tab.cameWithPage = true;
    if (tab && page.url === 'about:blank') bindAddress(tab, page.url);
    return tab;
  }

  /** Makes the page the task's own; whoever had it, and the page the task had, let go. */
  #give(tab: TaskTabRecord, pageId: string) {
    const former = tab.nativeId ?? this.#owners.pageOf(tab.taskId);
    // Naming the task keeps this from releasing a page that another task has claimed since.
    if (former && former !== pageId) this.#owners.release(former, tab.taskId);
    // Must be asked before the claim, after which the page would lead to the new tab.
    const formerTab = this.forNative(pageId);
    if (formerTab && formerTab !== tab && formerTab.nativeId === pageId) delete formerTab.nativeId;
    this.#owners.claim(pageId, tab.taskId);
    tab.nativeId = pageId;
  }
}

function bindAddress(tab: TaskTabRecord, url: string | undefined): void {
  if (!url) return;
  const known = tab.browserContext;
  // siteUrl stays at the first address while url moves on: after "/" and then "/next" on one site,
  // siteUrl still ends in "/".
  tab.browserContext = { kind: 'task', url, siteUrl: known?.siteUrl || known?.url || url };
  if (tab.snapshot) tab.snapshot = { ...tab.snapshot, browserContext: tab.browserContext };
}

function spaceOf(page: Pick<HostPage, 'spaceId' | 'launchContextSpaceId'>): string | null {
  return page.spaceId || page.launchContextSpaceId || null;
}

/**
 * The list comes from outside as unknown, so entries that are no records or lack a text id are
 * dropped.
 */
function hostPages(pages: unknown): HostPage[] {
  return listOf(pages).filter((page): page is HostPage => isRecord(page) && typeof page.id === 'string');
}

function isAgentDocument(value: unknown): value is TaskAgentDocument {
  return isRecord(value) && typeof value.agentId === 'string' && typeof value.url === 'string';
}
