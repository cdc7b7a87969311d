import type { TaskTabCollection, TaskTabSnapshot } from '../../globals/task-tabs.ts';
import type { TaskResult } from '../task-turn.ts';
import type { ConversationMessage, MessageAction, MessageOptions, MessageRole } from './conversation.ts';
import type { HistoryPresentation, HistoryStorage } from './task-history-persistence.ts';

/** For whom work was begun: the task, as long as the questions it waited on then are still the same. */
export interface TaskInteractionOwner {
  readonly taskId: string;
  /** Moves along when the owner's own question moves the task's. */
  epoch: number;
}

/** One turn's hold on its task's conversation, also while another task is on screen. */
export interface TaskOutput {
  readonly taskId: string;
  readonly owner: TaskInteractionOwner;
  isAlive(): boolean;
  isVisible(): boolean;
  isProjected(): boolean;
  /** Goes on for a newer state of the same task; by itself only while the task is on screen. */
  renew(owner?: TaskInteractionOwner): boolean;
  append(
    role: MessageRole,
    text: string,
    actions?: readonly MessageAction[],
    options?: MessageOptions,
  ): boolean;
  /** Gives what the task's tab holds afterwards; null when nothing could be stored. */
  store(
    updater: (snapshot: TaskTabSnapshot) => TaskTabSnapshot | null | undefined,
    options?: { readonly persist?: boolean },
  ): TaskTabSnapshot | null;
  commitVisible(apply: () => void): boolean;
}

export interface TaskOutputSources {
  readonly task: {
    getTaskTabs(): TaskTabCollection;
    getCurrentId(): string | null;
    captureInteraction(taskId: string): TaskInteractionOwner;
    isInteractionCurrent(owner: TaskInteractionOwner): boolean;
    isPrivate?(taskId: string): boolean;
    /** Whether the workspace shows the task, and not only knows it as the current one. */
    isProjected?(taskId: string): boolean;
  };
  readonly conversation: {
    appendVisible(
      role: MessageRole,
      text: string,
      actions: readonly MessageAction[],
      options: MessageOptions,
    ): ConversationMessage;
    snapshot(): TaskTabSnapshot['messages'];
  };
  readonly persistence: Pick<HistoryStorage, 'save' | 'publish'>;
  readonly resultPresentation?: Pick<
    HistoryPresentation,
    'conversationWithResult' | 'redact' | 'historySafeResult'
  > & {
    render(result: TaskResult): void;
    message(result: TaskResult): string;
    presentation(
      result: TaskResult,
      previous: TaskTabSnapshot['presentation'],
    ): TaskTabSnapshot['presentation'];
  };
}

export interface TaskOutputs {
  capture(taskId?: string | null): TaskOutput;
  /** Shows and keeps a result, wherever the user is by then. */
  commitResult(output: TaskOutput, result: TaskResult): TaskTabSnapshot | null;
}

export interface TaskOutputFeature {
  init(sources: TaskOutputSources): TaskOutputs;
}
