import type { ClosedTabSnapshot } from '#shared/tabs/pages.ts';
import type { OpenPageOptions } from '#shared/tabs/requests.ts';
import type {
  TaskBrowserContext,
  TaskHistoryEntry,
  TaskPresentationContract,
} from '#shared/turns/history.ts';
import type { NewTabOptions } from '../tabs/pages/operations.ts';
import type { PendingTaskInput } from '../tasks/answers/task-input.ts';
import type { PendingInlineApproval } from '../tasks/conversation/task-interaction.ts';
import type { TaskResult } from '../tasks/task-turn.ts';

/** What the open tab remembers of a task between two of its turns, and nobody saves. */
export interface TaskTabSession {
  interactionEpoch: number;
  inlineApproval?: PendingInlineApproval | null;
  pendingInput?: PendingTaskInput | null;
  followUps?: unknown;
  [member: string]: unknown;
}

export interface TaskAgentDocument {
  readonly agentId: string;
  readonly url: string;
  readonly [member: string]: unknown;
}

/** A task as this page holds it: its result may hold more than the runtime gave, and saves. */
export interface HeldTask extends Omit<TaskHistoryEntry, 'result'> {
  result?: TaskResult | null;
}

/** The task as it stands in this page: its saved entry, ahead of what is saved while a turn runs. */
export type TaskTabSnapshot = Partial<HeldTask>;

export interface TaskTabRecord {
  /** The task's address. */
  id: string;
  /** The document the tab shows: an agent's, or the task itself. */
  url: string;
  taskId: string;
  title: string;
  incognito: boolean;
  spaceId: string | null;
  presentation: TaskPresentationContract | null;
  session: TaskTabSession;
  chatOpen: boolean;
  /** It is there only because the window lists the task's page. */
  cameWithPage?: boolean;
  /** The host's page that the task owns. */
  nativeId?: string;
  browserContext?: TaskBrowserContext;
  agentDocument?: TaskAgentDocument;
  snapshot?: TaskTabSnapshot | null;
  viewportScrollTop?: number;
  /** Closed or minimized in the strip, while the task goes on. Activating the tab brings it back. */
  detached?: boolean;
  minimized?: boolean;
  restoreFailed?: boolean;
}

export interface TaskTabOptions {
  readonly privateSession?: boolean;
  readonly spaceId?: string | null;
  readonly presentation?: TaskPresentationContract | null;
  readonly chatOpen?: boolean;
}

/** An entry of the host's list of open pages. */
export interface HostPage {
  readonly id: string;
  readonly url?: string;
  readonly title?: string;
  readonly taskTitle?: string;
  readonly taskOwnerId?: string | null;
  readonly incognito?: boolean;
  readonly spaceId?: string | null;
  readonly launchContextSpaceId?: string | null;
}

/** What reopening a closed tab opens. */
export type ReopenTarget =
  | { readonly kind: 'task'; readonly taskId: string }
  | { readonly kind: 'browser'; readonly options: NewTabOptions };

/** The task takes the page of an execution, has it already, or keeps another of its own. */
export type ExecutionPageAction = 'promote' | 'reuse' | 'retain-owned';

export interface ExecutionPageCallbacks<State, Promoted> {
  /** Asks the host for the page, on behalf of the task. */
  readonly promote?: (request: OpenPageOptions) => Promise<Promoted | null | undefined>;
  readonly onRetain?: (state: State) => void;
}

/** The tasks that are open as tabs, and the host's pages they own. */
export interface TaskTabCollection {
  subscribeSnapshots(listener: (taskId: string) => void): () => void;
  notifySnapshot(taskId: string): void;
  /** The task's address, which is also the id of its tab. */
  url(taskId: string): string;
  documentUrl(taskId: string): string;
  addressValue(taskId: string): string;
  /** The task that an address or tab id names, or the empty text. */
  taskId(value: unknown): string;
  open(taskId: string, title?: string, options?: TaskTabOptions): TaskTabRecord | undefined;
  setAgentDocument(taskId: string, document: TaskAgentDocument): TaskAgentDocument | undefined;
  setSnapshot(taskId: string, snapshot: TaskTabSnapshot | null): void;
  updateSnapshot(
    taskId: string,
    updater: (snapshot: TaskTabSnapshot) => TaskTabSnapshot | null | undefined,
  ): TaskTabSnapshot | null;
  setPresentation(taskId: string, contract: TaskPresentationContract | null): TaskPresentationContract | null;
  presentation(taskId: string): TaskPresentationContract | null;
  session(taskId: string): TaskTabSession | null;
  setChatOpen(taskId: string, open: unknown): boolean | undefined;
  chatOpen(taskId: string): boolean | undefined;
  get(taskId: string | null | undefined): TaskTabRecord | undefined;
  pages(): TaskTabRecord[];
  /** Closes the tab; the saved task stays. */
  close(taskId: string): void;
  attachNative(taskId: string, pageId: string): TaskTabRecord | undefined;
  bindBrowserContext(taskId: string, pageId: string, url?: string): TaskTabRecord | undefined;
  unbindNative(pageId: string): TaskTabRecord | undefined;
  beginNativeOwnershipTransfer(pageId: string): void;
  nativeOwnershipTransferPending(pageId: string): boolean;
  endNativeOwnershipTransfer(pageId: string, confirmedTaskId?: string): void;
  ownerOfNative(pageId: string | null | undefined): string;
  nativeIdFor(taskId: string): string;
  resolveTaskId(tabOrPageId: string): string;
  reopenTarget(closed: Partial<ClosedTabSnapshot>): ReopenTarget;
  executionPageAction(taskId: string, pageId: string): ExecutionPageAction;
  /** The page that a browser execution of the task shows; no state when it shows none. */
  resolveExecutionPage<State extends HostPage, Promoted = State>(
    taskId: string,
    state: State,
    callbacks?: ExecutionPageCallbacks<State, Promoted>,
  ): Promise<{ readonly action: ExecutionPageAction; readonly state: State | Promoted | null }>;
  reconcileNativePages(pages: unknown): void;
  syncNativePageSpaces(pages: unknown): void;
  /** The page that the task had. One of the person's own at the same address is none. */
  restorableNativePage(taskId: string, pages: unknown): HostPage | undefined;
  forNative(pageId: string): TaskTabRecord | undefined;
}

export interface TaskTabCollectionOptions {
  readonly parseAgentDocumentUrl?: (
    url: string,
  ) => { readonly taskId?: string; readonly agentId?: string } | null | undefined;
  readonly onOwnershipChange?: (change: { readonly taskId: string; readonly nativeId: string }) => void;
}

export interface TaskTabsGlobal {
  readonly TaskTabs: new (options?: TaskTabCollectionOptions) => TaskTabCollection;
  url(taskId: string): string;
}
