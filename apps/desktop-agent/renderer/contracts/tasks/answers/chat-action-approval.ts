import type { TaskExecution } from '#shared/turns/execution.ts';
import type { SavedMessage, TaskHistoryEntry } from '#shared/turns/history.ts';
import type { ProposalChange } from '#shared/turns/proposal.ts';
import type { ApiRequest } from '../../globals/api.ts';
import type { ActionButton } from '../conversation/conversation.ts';
import type { TaskHistoryServices } from '../conversation/operations.ts';
import type { TaskResult, TaskTurnOptions } from '../task-turn.ts';

/** The task that a button belongs to, also when the answer comes while another one is on screen. */
export interface ApprovedTask {
  isAlive(): boolean;
  isVisible(): boolean;
  tell(text: string): void;
  /** What the step's message offered is decided: it says so instead. */
  retireActions(approvalToken: string): void;
  /** Ends the task with what was decided elsewhere. False when it does not end with that, or has already. */
  settle(change: ProposalChange): boolean;
  /** With the revision that the result has made of the saved conversation, if it has. */
  commit(result: TaskResult, revision?: number): void;
  /** Shows the task at work on the step of this token, and lets the user stop it, until the returned function is called. */
  beginStep(approvalToken: string): () => void;
}

export interface ApprovalSources {
  readonly captureTask: () => ApprovedTask | null;
  readonly outputCommandFromDetails: () => string;
  readonly apiRequest: ApiRequest;
  readonly runAgentTurn: (command: string, options?: TaskTurnOptions) => Promise<unknown>;
}

export interface ChatActionApprovalFeature {
  /** What an "Approve" button of the conversation does. For a revised invitation, it says whether that worked. */
  createGrantPermissionAndRetry(
    sources: ApprovalSources,
  ): (button: ActionButton) => Promise<boolean | undefined>;
}

export interface RevisionOutcome {
  readonly ok: boolean;
  /** Absent when the request no longer applied. */
  readonly error?: string;
}

/** A step that an answer asked leave for. */
export interface AskedStep {
  readonly command: string;
  readonly execution: NonNullable<TaskResult['execution']>;
}

/** The task of a chat beside a page, as far as its approval needs it. */
export interface PageChatTask
  extends Partial<Pick<TaskHistoryEntry, 'revision' | 'lastTurnId' | 'browserContext' | 'privateSession'>> {
  readonly id: string;
  readonly command: string;
  readonly status?: string;
  readonly displayMessage?: string;
  readonly result?: TaskResult | null;
}

/** What is approved: a task, with its conversation and its page. */
export interface ApprovalEntry {
  readonly task: PageChatTask;
  readonly messages: readonly SavedMessage[];
  readonly viewId: string;
  readonly startedAt?: string;
}

/** What the chat beside a page lends to the approvals of its tasks. */
export interface ApprovalContext
  extends Pick<TaskHistoryServices, 'saveTaskHistory' | 'titleFromCommand' | 'historySafeResult'> {
  readonly apiRequest: ApiRequest;
  isCurrent(entry: ApprovalEntry): boolean;
  /** Runs the command as the task's next turn; false when the task or its page is no longer the chat's. */
  resume(entry: ApprovalEntry, command: string): boolean | Promise<boolean>;
  publish(entry: ApprovalEntry, task: PageChatTask, messages: readonly SavedMessage[]): void;
  /** Shows the chat at work on the approved step, and lets the user stop it, until the returned function is called. */
  beginStep(entry: ApprovalEntry): () => void;
}

/**
 * Asks for leave in a chat beside a page. Nothing happens, and nothing is answered, for an entry that is no longer
 * current.
 */
export interface PageChatApprovalFeature {
  configureApproval(context: ApprovalContext): void;
  canReviewAction(execution: unknown): boolean;
  approvePendingAction(entry: ApprovalEntry): Promise<TaskResult | undefined>;
  requestCalendarInvitationRevision(entry: ApprovalEntry, inputs: object): Promise<RevisionOutcome>;
  /** Makes an execution the task's result, its next message and its saved state. */
  publishApprovedExecution(
    entry: ApprovalEntry,
    execution: Partial<TaskExecution>,
  ): Promise<TaskResult | undefined>;
  requestFreshApprovalReview(entry: ApprovalEntry): Promise<void>;
}
