import type { DialogOptions, DialogResult } from '../../core/orvan-dialog.ts';
import type { TaskTabSession } from '../../globals/task-tabs.ts';
import type { ConversationOperations } from '../conversation/operations.ts';
import type { TaskInteractionOwner, TaskOutput } from '../conversation/task-output.ts';
import type { Execution } from '../operations.ts';

/** How a saved question goes on once the turn that asked it is gone. */
export type TaskInputContinuation =
  | { readonly kind: 'workflow_inputs'; readonly workflowId?: string; readonly promptKey?: string }
  | { readonly kind: 'agent_document'; readonly taskId?: string };

/** A question of a task: a dialog card, and how the conversation around it behaves. */
export interface TaskInputOptions extends DialogOptions {
  /** The answer is typed into the composer, and no card is drawn. */
  readonly useComposer?: boolean;
  readonly composerPlaceholder?: string;
  readonly hideComposer?: boolean;
  /** False keeps the question out of the conversation. */
  readonly syncPrompt?: boolean;
  /** Whether the answer is put into it. Otherwise one that was typed into the composer, or a press, is not. */
  readonly recordAnswer?: boolean;
  /** Dismissing pauses the task, or leaves it as it was, instead of cancelling it. */
  readonly dismissal?: 'pause' | 'none';
  readonly continuation?: TaskInputContinuation;
  /** The question waits for this sign-in, which answers it. */
  readonly authorizationProvider?: string;
  /** Takes every message of the composer while the question waits. */
  readonly onMessage?: (text: string, userMessageId?: string) => unknown;
}

/** A question as plain data that can be asked again: secrets that were typed into it are left out. */
export type TaskInputDescriptor = { readonly type: 'task-input'; readonly options: TaskInputOptions };

/** The answer to a question. `confirmed` is false when the user closed it. */
export type TaskInputAnswer = DialogResult;

/** A question that waits. */
export interface PendingTaskInput {
  /** With what has been typed so far. */
  options: TaskInputOptions;
  readonly resolve: (answer: TaskInputAnswer) => void;
  /** Whether the asker still wants the answer. */
  readonly isCurrent: () => boolean;
  /** Takes the answer in place of an asker in this page. */
  readonly remoteSubmit?: (answer: TaskInputAnswer) => unknown;
  messageQueue: Promise<unknown>;
}

/** The questions of tasks, one for each at most. Without a task id, an operation means the task on screen. */
export interface TaskInputFeature {
  /** Ends an earlier question of the task unanswered. */
  ask(taskId: string, options: TaskInputOptions, isCurrent?: () => boolean): Promise<TaskInputAnswer>;
  describe(taskId?: string): TaskInputDescriptor | null;
  /** Asks again what another window asks, or what was saved with the task. */
  restore(taskId: string, options: TaskInputOptions, submit: (answer: TaskInputAnswer) => unknown): void;
  /** Keeps each question with its task's tab. */
  bindTaskSessions(lookup: (taskId: string) => TaskTabSession | null | undefined): void;
  /** Hears, a moment after the last key, that what is typed into a question has changed. */
  bindDraftPersistence(save: (taskId: string) => Promise<unknown>): void;
  /** Ends the question unanswered. */
  close(taskId?: string): void;
  /** Whether this text answers what the task asks, or its card must be used; null when it asks nothing. */
  canAnswer(taskId: string, text: string): boolean | null;
  /** Offers a typed message as the answer; true when the question took it. */
  submitText(text: string, taskId?: string, userMessageId?: string): boolean;
  /** Offers what was answered in another window; true when the question took it. */
  submitResult(result: unknown, taskId?: string): boolean;
  /** Draws the question of this task and of no other. */
  activate(taskId?: string): void;
  deactivate(taskId?: string): void;
  /** Hears the task whose question came or went. */
  subscribe(listener: (taskId: string) => void): () => void;
}

export interface TaskInputInteractionSources {
  readonly ownership: {
    capture(): TaskInteractionOwner;
    /** The task is open, and has not moved on. */
    isCurrent(owner: TaskInteractionOwner): boolean;
    /** Whether the task is open and on screen, and has not moved on. */
    isVisible(owner: TaskInteractionOwner): boolean;
  };
  readonly task: {
    currentId(): string | null;
    currentExecution(): Execution;
    session(taskId: string): TaskTabSession | null | undefined;
  };
  readonly transcript: Pick<
    ConversationOperations,
    'conversationMessages' | 'setConversationMessages' | 'appendMessage' | 'redactSensitiveMessage'
  >;
  readonly outputFor: (taskId: string) => Pick<TaskOutput, 'append' | 'store'>;
  readonly presentation: {
    /** Brings the conversation into view, unless it stands beside the task's own page. */
    showConversation(taskId: string): void;
    isAgentConversation(): boolean;
    setTaskState(text: string): void;
    setStatus(text: string): void;
    setConnectionFormVisible(isVisible: boolean): void;
    setAgentInputPending(isPending: boolean): void;
    inviteReply(placeholder: string): void;
  };
  readonly savePending: (taskId: string, question: TaskInputDescriptor | null) => Promise<unknown>;
  readonly publish: (
    taskId: string,
    question: TaskInputDescriptor | null,
    options?: { readonly expectedEpoch: number },
  ) => Promise<unknown> | undefined;
  readonly question: Pick<TaskInputFeature, 'ask' | 'describe'>;
}

/** Everything around a question: the conversation, the composer, the other windows and the saved task. */
export interface TaskInputInteraction {
  open(options: TaskInputOptions, owner?: TaskInteractionOwner): Promise<TaskInputAnswer>;
  syncPresentation(options?: TaskInputOptions | null): void;
  syncConversationPrompt(options: TaskInputOptions, taskId?: string): void;
  appendAnswer(options: TaskInputOptions, answer: TaskInputAnswer, taskId?: string): void;
}

export interface TaskInputInteractionFeature {
  create(sources: TaskInputInteractionSources): TaskInputInteraction;
}
