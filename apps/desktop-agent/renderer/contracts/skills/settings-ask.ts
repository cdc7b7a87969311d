import type { ChatAttachmentsFeature } from '../tasks/composer/chat-attachments.ts';
import type { TaskResult, TaskTurnOptions } from '../tasks/task-turn.ts';
import type { VoiceInput } from '../voice/voice-input.ts';

type Answer = TaskResult | null | undefined;

/** The Ask panel while it holds a conversation about an agent's settings: that of the agent's own task. */
export interface SettingsAskFeature {
  init(page: SettingsAskPage): void;
  /** Gives what ends the mode again without calling back. */
  open(onClose: () => void): () => void;
  /** False when it wasn't open. */
  close(): boolean;
  /** Not while a web page is in front. */
  isActive(): boolean;
  refresh(): void;
  submit(options?: { readonly isPressed?: boolean }): Promise<boolean>;
  /** Takes the field's text as the draft of this conversation. */
  updateDraft(): void;
  runCommand(text: string, options?: TaskTurnOptions): Promise<Answer | false>;
}

export interface SettingsAskPage {
  readonly app: HTMLElement | null;
  readonly input: HTMLTextAreaElement | null;
  getTaskId(): string;
  isWorking(): boolean;
  stop(): unknown;
  runTurn(text: string, options?: TaskTurnOptions): Promise<Answer>;
  subscribeTask(listener: () => void): () => void;
  subscribeMessages(listener: () => void): () => void;
  /** Draws the panel with the task's conversation, and this text in its field. */
  draw(draft: string): void;
  /** Lays the panel out for whatever else it shows. */
  restore(): void;
  readonly attachments: Pick<ChatAttachmentsFeature, 'hasAttachments' | 'setError'>;
  readonly voiceInput: Pick<VoiceInput, 'isBusyFor' | 'stop'>;
}
