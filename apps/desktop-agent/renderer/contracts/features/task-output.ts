import type { TaskTabSnapshot } from '../globals/task-tabs.ts';
import type { ConversationMessage, MessageAction, MessageOptions, MessageRole } from './conversation.ts';

/** One turn's hold on its task's conversation, also while another task is on screen. */
export interface TaskOutput {
  readonly taskId: string;
  isAlive(): boolean;
  isVisible(): boolean;
  isProjected(): boolean;
  append(
    role: MessageRole,
    text: string,
    actions?: readonly MessageAction[],
    options?: MessageOptions,
  ): ConversationMessage | undefined;
  store(
    updater: (snapshot: TaskTabSnapshot) => TaskTabSnapshot,
    options?: { readonly persist?: boolean },
  ): void;
}
