import type { TaskTabCollection } from '../../globals/task-tabs.ts';
import type { InlineApprovalOptions } from './task-inline-approval.ts';
import type { TaskInteractionOwner } from './task-output.ts';

/** What other windows that show the task learn of its approval. */
export interface PublishedApproval {
  readonly type: 'approval';
  readonly approvalId: string;
  readonly options: InlineApprovalOptions;
}

/** Another window's answer, as it came. It must name the approval that the user saw there. */
export interface PublishedApprovalAnswer {
  readonly approvalId?: unknown;
  readonly confirmed?: unknown;
}

export interface PendingInlineApproval {
  readonly id: string;
  readonly owner: TaskInteractionOwner;
  readonly options: InlineApprovalOptions;
  readonly resolve: (approved: boolean) => void;
}

export interface ClearInteractionsOptions {
  readonly taskId?: string | null;
  readonly preserveAgentPreferences?: boolean;
  readonly preserveTaskInteractions?: boolean;
}

/** What a task waits for from the user. Without a task id, each operation means the task on screen. */
export interface TaskInteractions {
  /** Taken before a wait: afterwards it tells whether the step still speaks for its task. */
  captureTaskInteraction(taskId?: string | null): TaskInteractionOwner;
  /** The task is on screen and nothing has ended its interactions since. */
  isCurrentTaskInteraction(owner: TaskInteractionOwner): boolean;
  /** Whether work in the background may go on: the task need only be open. */
  isTaskInteractionCurrent(owner: TaskInteractionOwner): boolean;
  clearTaskInteractions(options?: ClearInteractionsOptions): void;
  /** Settles with whether the user approved. */
  openInlineTaskApproval(options: InlineApprovalOptions): Promise<boolean>;
  closeInlineTaskApproval(approved: boolean, taskId?: string | null): void;
  /** False when the answer was for another approval than the one that waits. */
  answerPublishedApproval(taskId: string, answer: PublishedApprovalAnswer): boolean;
  /** Shows what a task asks that another window runs. The answer goes there. */
  renderTransferredApproval(
    taskId: string,
    approval: Pick<PublishedApproval, 'approvalId' | 'options'>,
  ): void;
  /** Shows the approval that the task waits for, if any. */
  renderInlineTaskApproval(taskId?: string | null): void;
  /** Hides what the task asks while the user is elsewhere. */
  deactivateTaskInteractionSurface(taskId?: string | null): void;
}

export interface TaskInteractionSources {
  readonly getCurrentTaskId: () => string | null;
  readonly getTaskTabs: () => Pick<TaskTabCollection, 'get' | 'session'>;
  readonly getApp: () => Element | null;
  readonly getStatusEl: () => { textContent: string | null };
  readonly setTaskState: (text: string, className?: string) => void;
  readonly syncTaskInputPresentation: () => void;
  readonly closeInlineJiraSetup: (taskId: string) => void;
  readonly publishTaskInteraction?: (
    taskId: string,
    interaction: PublishedApproval | null,
  ) => Promise<unknown>;
  readonly submitTaskInteraction?: (
    taskId: string,
    answer: PublishedApprovalAnswer,
  ) => Promise<{ readonly ok?: boolean } | null>;
}

export interface TaskInteractionFeature {
  init(sources: TaskInteractionSources): TaskInteractions;
}
