import type { TaskExecution } from '#shared/turns/execution.ts';
import type { AnswerSource, SavedMessage } from '#shared/turns/history.ts';
import type { ApprovalPreview, ProposalDecision } from '#shared/turns/proposal.ts';
import type { PlanStep } from '#shared/turns/result.ts';
import type { StructuredResult } from '../answers/structured-result.ts';
import type { AnswerButton } from './answer-buttons.ts';

export type MessageRole = 'user' | 'assistant';

/** A button under a message. */
export interface MessageAction {
  readonly label?: string;
  /** Its name, for one that the page carries out itself. */
  readonly action?: AnswerButton;
  /** The text it sends as the next request. */
  readonly command?: string;
  readonly continuation?: string;
  readonly authorizationUrl?: string;
  readonly authorizationMode?: string;
  readonly browserMode?: string;
  readonly permission?: { readonly approvalToken?: string; readonly [member: string]: unknown };
  readonly approvalPreview?: ApprovalPreview;
  readonly primary?: boolean;
  readonly reason?: string;
  readonly suggestion?: boolean;
  readonly [member: string]: unknown;
}

/** One message as the conversation shows it. */
export interface ConversationMessage {
  /** Unique while the page lives. */
  readonly id: string;
  readonly role: MessageRole;
  readonly text: string;
  readonly agentName?: string;
  /** "responding" for the placeholder of an answer, "streaming" while its text comes. */
  readonly state?: 'responding' | 'streaming';
  /** Shown only while a turn runs, never saved. */
  readonly transient?: boolean;
  readonly sources?: readonly AnswerSource[];
  /** What was planned for the answer, and how far it came. */
  readonly planSteps?: readonly PlanStep[];
  readonly actions?: readonly MessageAction[];
  readonly decision?: ProposalDecision;
  /** The automation's run that waited for the person when it said this. */
  readonly waitingRunId?: string;
  /** It only answers a side question: what the task waits for still waits. */
  readonly isAside?: boolean;
  readonly turnId?: string;
  /** The turns whose requests waited for a sign-in when this was answered. */
  readonly signIns?: readonly string[];
  readonly chartmogul?: unknown;
  readonly content?: StructuredResult | null;
  readonly calendarEvent?: unknown;
  readonly generatedImage?: SavedMessage['generatedImage'];
  readonly deviceAuthorization?: { readonly userCode?: string } | null;
  readonly resultLayout?: string;
  readonly browserActionTrace?: readonly unknown[];
  readonly progressivelyReveal?: boolean;
  readonly pdfExportable?: boolean;
  readonly downloadPdf?: boolean;
  readonly pdfSource?: 'self' | 'previous';
  /** The person asked for it. */
  readonly isPdfAsked?: boolean;
  readonly pdfTitle?: string;
  readonly suppressCopy?: boolean;
  readonly isLiveStreaming?: boolean;
  readonly activityTitle?: string;
}

export interface MessageOptions
  extends Pick<
    ConversationMessage,
    | 'state'
    | 'transient'
    | 'generatedImage'
    | 'decision'
    | 'waitingRunId'
    | 'isAside'
    | 'turnId'
    | 'signIns'
    | 'calendarEvent'
    | 'browserActionTrace'
    | 'planSteps'
    | 'pdfExportable'
    | 'pdfTitle'
    | 'suppressCopy'
  > {
  readonly execution?: Partial<TaskExecution> | null;
  readonly status?: string;
  readonly sources?: readonly AnswerSource[];
}

export type MessageBuilder = (
  role: MessageRole,
  text: unknown,
  actions?: readonly MessageAction[],
  options?: MessageOptions,
) => ConversationMessage;

type ExecutionRule<Answer> = (execution: Partial<TaskExecution> | null | undefined) => Answer;

/** What the builder asks of the page; nothing of it before the first message. */
export interface MessageBuilderSources {
  readonly nextMessageId: () => string;
  readonly agentNameForExecution: ExecutionRule<string>;
  readonly chartmogulResultExecution: ExecutionRule<unknown>;
  readonly structuredResultViewModel?: (
    execution: Partial<TaskExecution> | null | undefined,
    text: string,
  ) => StructuredResult | null | undefined;
  readonly isRestoringTaskHistory: () => boolean;
  readonly hasStreamedTask: () => boolean;
  readonly defaultPdfTitle?: () => string;
}

/** The pressed button, as far as a handler may change it. */
export interface ActionButton {
  readonly dataset: Readonly<Record<string, string | undefined>>;
  disabled: boolean;
  textContent: string | null;
  title?: string;
  /** Why a revised proposal could not be prepared. */
  reviewError?: string;
}

/** What each of these buttons does. */
export type ButtonActions<Name extends AnswerButton> = {
  readonly [Each in Name]: (button: ActionButton) => unknown;
};

export interface ConversationHandlers {
  readonly approvePermission?: (button: ActionButton) => unknown;
  readonly runAction?: (action: AnswerButton, button: ActionButton) => unknown;
  /** A named action that nothing would answer gets no button. */
  readonly canRunAction?: (action: AnswerButton) => boolean;
  readonly launchCommand?: (button: HTMLElement, action: MessageAction) => unknown;
  readonly openSource?: (url: string) => void;
  readonly loadGeneratedImage?: (assetId: string) => Promise<unknown>;
  readonly saveGeneratedImage?: (bytes: Uint8Array, filename: string) => Promise<unknown>;
  readonly revealDownload?: (path: string) => void;
  readonly answerFeedback?: (answer: { readonly text: string }) => void;
  readonly reportContent?: (answer: { readonly text: string }) => void;
  readonly openJobApply?: (url: string) => void;
}

export interface RevealOptions {
  readonly alignStart?: boolean;
  /** What lies over the ends of the container, in pixels. */
  readonly covered?: { readonly top: number; readonly bottom: number };
}

/** The messages of the task on screen. The whole list is replaced whenever something in it changes. */
export interface ConversationFeature {
  configure(handlers: ConversationHandlers): void;
  render(view?: { readonly messages?: readonly ConversationMessage[] }): void;
  getMessages(): readonly ConversationMessage[];
  setMessages(messages: readonly ConversationMessage[]): void;
  subscribe(listener: () => void): () => void;
  setActionVisibility(isVisible: (action: MessageAction) => boolean): void;
  /** Whether a placeholder was there to show it. */
  setWorkingActivity(title: string | undefined): boolean;
  /** Has a screen reader say what is new. */
  readOut(message: ConversationMessage): void;
  createMessageBuilder(sources: MessageBuilderSources): MessageBuilder;
  /** The conversation as it is saved and sent with a turn. */
  contextSnapshot(redact: (text: string) => string): SavedMessage[];
  lastMessageElement(): Element | null | undefined;
  messageElement(id: string): Element | null | undefined;
  revealMessage(
    container: Element | null,
    message: Element | null | undefined,
    options?: RevealOptions,
  ): void;
  hasExportableMessage(): boolean;
  exportLatestPdf(options?: { readonly title?: string }): Promise<unknown>;
  dispose(): void;
}
