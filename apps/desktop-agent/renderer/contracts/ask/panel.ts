import type { ConversationHandlers, MessageAction } from '../tasks/conversation/conversation.ts';
import type { AskTask, AskThread, QueuedMessage } from './session.ts';

/** What the message list shows. */
export interface AskPanelView {
  readonly thread: AskThread;
  readonly viewId: string;
  readonly agentName: string;
  readonly pageTitle: string;
  /** What can be done about a latest turn that failed for want of credits. */
  readonly creditActions: readonly MessageAction[];
}

export interface ProviderChoice {
  readonly taskId: string;
  readonly turnId: string;
  readonly field: string;
  readonly value: string;
}

export interface AskPanelHandlers extends ConversationHandlers {
  /** False when the task could not go on with it. */
  readonly chooseProviderInput?: (choice: ProviderChoice) => unknown;
  /** The user wants to change a message that waits, or not to send it. */
  readonly takeBackFollowUp?: (message: QueuedMessage) => unknown;
  /** A button that leads to a sign-in, or goes on after one. */
  readonly followSignIn?: (button: HTMLElement) => unknown;
}

export interface InputChoices {
  readonly field: string;
  readonly choices: readonly {
    readonly value: string;
    readonly label: string;
    readonly description: string;
  }[];
}

/** The messages of the Ask panel. Its other controls are on the surface of the same name. */
export interface AskPanelFeature {
  configureActions(handlers: AskPanelHandlers): void;
  /** Draws at once. Whoever has scrolled up stays there, unless the latest message is to be revealed. */
  render(view: AskPanelView, options?: { readonly revealLatest?: boolean }): void;
  /** What a connected app lets the user choose from, if the task asks that. */
  providerInputChoices(task: AskTask | null): InputChoices | null;
  /** Shows the panel beside the page for now, whatever layout is saved. */
  showDocked(): void;
  /** Back to the saved layout. */
  showAsChosen(): void;
  /** Before the panel moves into another document, which loses the place where the person reads. */
  leaveDocument(): void;
  dispose(): void;
}

export type AskPanelControl =
  | 'browser-assistant-panel'
  | 'browser-assistant-resize-handle'
  | 'browser-assistant-collapse'
  | 'browser-assistant-messages'
  | 'browser-assistant-empty'
  | 'browser-assistant-empty-heading'
  | 'browser-assistant-workflow'
  | 'browser-assistant-start-recording'
  | 'browser-assistant-recording-primary'
  | 'browser-assistant-recording-discard'
  | 'browser-assistant-task-action'
  | 'browser-assistant-open-task'
  | 'browser-assistant-form'
  | 'browser-assistant-add'
  | 'browser-assistant-command'
  | 'browser-assistant-voice'
  | 'browser-assistant-voice-mode'
  | 'browser-assistant-stop'
  | 'browser-assistant-send';
