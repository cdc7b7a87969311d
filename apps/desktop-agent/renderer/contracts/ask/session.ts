import type { TextBesidePage } from '#shared/tasks/unsent-text.ts';
import type { SavedMessage, TaskBrowserContext } from '#shared/turns/history.ts';
import type { PageChatOperations } from '../tabs/beside-tasks/operations.ts';
import type { BillingOperations } from '../tasks/answers/operations.ts';
import type { WithAttachments } from '../tasks/composer/chat-attachments.ts';
import type { TaskRestorePage } from '../tasks/conversation/task-history-restore.ts';
import type { TaskResult, TaskTurnOptions } from '../tasks/task-turn.ts';
import type { VoiceOperations } from '../voice/operations.ts';

/** Names one turn of a conversation. */
export interface AskTurnId {
  /** The conversation, and its entry in the task history. */
  readonly id: string;
  readonly lastTurnId?: string;
}

export type AuthorizationPhase = 'required' | 'opening' | 'waiting' | 'connected' | 'failed';

/** The latest turn of a conversation. */
export interface AskTask extends AskTurnId {
  readonly lastTurnId: string;
  /** Counts the turns of the conversation. */
  readonly revision: number;
  /** The message, without secrets. */
  readonly command: string;
  readonly status: 'working' | 'completed' | 'needs_input' | 'blocked';
  readonly result: TaskResult | null;
  readonly privateSession: boolean;
  readonly browserContext: TaskBrowserContext | null;
  /** The turn is about the page that was on screen. */
  readonly activePageContext: boolean;
  /** A turn of the dock, which the preview card reports instead of the panel. */
  readonly isOfDock?: boolean;
  /** Milliseconds since the epoch. */
  readonly turnStartedAt?: number;
  readonly streamingText?: string;
  /** The answer as it is shown, once there is one. */
  readonly displayMessage?: string;
  /** The page in which the agent has acted during this turn, and how far it has got. */
  readonly browserState?: {
    readonly id: string;
    readonly progress: unknown;
    readonly isApplyingApproval: boolean;
  };
  readonly authorization?: { readonly phase: AuthorizationPhase };
}

export interface AskTurnOptions
  extends Pick<
    TaskTurnOptions,
    | 'displayMessage'
    | 'suppressInitialUserMessage'
    | 'suppressUserMessageCount'
    | 'activePageContext'
    | 'privateSession'
    | 'continuation'
    | 'nativeWorkspace'
    | 'connectionSelection'
    | 'providerRouteChoice'
    | 'attachments'
    | 'fixedResponse'
    | 'userMessageId'
  > {
  readonly newSession?: boolean;
  /** Shown in the panel, as every turn about a page is. */
  readonly assistantPane?: boolean;
  readonly applicationFill?: boolean;
  readonly speakResult?: boolean;
  readonly onSpeechStart?: (result: TaskResult) => void;
  readonly onSpeechEnd?: () => void;
}

export interface QueuedMessage {
  readonly command: string;
  readonly options: AskTurnOptions;
  /** The page beside which it was typed, if it may be about one. */
  readonly url: string;
  /** On that page something waits for the person's approval, and would be lost. */
  readonly awaitsDecision?: boolean;
}

/** What Ask holds for one page view. */
export interface AskThread {
  /** The conversation; empty before its first message. */
  readonly threadId: string;
  readonly startedAt: string;
  /** With the question of a turn that still works. */
  readonly messages: readonly SavedMessage[];
  readonly task: AskTask | null;
  readonly draft: string;
  /** The conversation of a draft that another window has left, as long as its page is not here. */
  readonly leftIn?: string;
  /** Typed while a turn works. */
  readonly queue: readonly QueuedMessage[];
  /** The site or document beside which it stands; empty beside any other page. */
  readonly chatKey: string;
  /** Undefined until the host has listed the page. */
  readonly spaceId?: string | null;
  /** How the user left the panel here. */
  readonly open?: boolean;
}

export interface AskThreads {
  /** An empty one for a view that has none. */
  get(viewId: string): AskThread;
  patch(viewId: string, fields: Partial<AskThread>): void;
  /** A view that holds this turn as its latest. */
  viewOf(turn: AskTurnId): string | undefined;
  /** Changes the turn in every view that still holds it, whichever is on screen. */
  updateTurn(turn: AskTurnId, fields: Partial<AskTask>, messages?: readonly SavedMessage[]): void;
  subscribe(listener: () => void): () => void;
}

export interface AskTurns {
  /** Sends a message in the conversation on screen, or queues it behind the turn that works there. */
  runAssistantTask(
    message: string,
    options?: AskTurnOptions,
  ): Promise<TaskResult | { readonly queued: true }>;
  /** Puts a message that waits back into the field. Nothing happens when it has been sent meanwhile. */
  takeBackFollowUp(message: QueuedMessage): void;
  /** The user's stop; false when nothing ran. */
  stopAssistantGeneration(): boolean;
  /** Starts the next queued message of every conversation that is at rest; true when there was one. */
  drainBrowserAssistantFollowUps(): boolean;
}

/** Keeps each page's conversation with it while pages come, go and move on. */
export interface AskPages
  extends Pick<
    PageChatOperations,
    | 'pageOfChat'
    | 'showPageChat'
    | 'activateTaskConversationView'
    | 'activateBrowserAssistantThread'
    | 'restoreBrowserAssistantThread'
    | 'followNavigation'
    | 'carryPageChatTo'
    | 'releasePageChat'
    | 'reopenPageChat'
    | 'showFinishedTurn'
    | 'isOlderThan'
    | 'catchUp'
  > {
  /** Looks for the saved conversation of the page on screen, once, while it has none. Settles when that is done. */
  findConversation(): Promise<void>;
  /** Lets the conversation of one view go on in another as well. */
  shareConversation(fromViewId: string, toViewId: string): void;
  /** What waits in the views to be sent. */
  unsentTexts(): readonly WithAttachments<TextBesidePage>[];
  /** Whether text or files wait beside it. */
  isWrittenBeside(viewId: string): boolean;
  /** Puts such a text into its field again, with its files, if that stands beside the same page. Sends nothing. */
  putBackText(unsent: WithAttachments<TextBesidePage>): void;
  /** To be called when the page has gone to another window, and what was written beside it, too. */
  leaveText(viewId: string): void;
  /** Whether another window can have all that waits beside the page: no queue goes along, and no private file. */
  canMove(viewId: string): boolean;
  /** The text of a turn's question as it waits beside its page; undefined when it has none. */
  besideItsPage(turn: AskTurnId, text: string): TextBesidePage | undefined;
}

export interface AgentBuilderChat {
  /** Shows a draft's conversation, led by the welcome. The agent is the saved one that the draft edits. */
  showAgentBuilderDraft(
    draftId: string,
    messages: readonly { role?: string; text?: string }[],
    agentId?: string | null,
  ): void;
  /** The draft was saved as this agent. What is typed and not sent waits for the next edit of it. */
  leaveAgentBuilderDraft(agentId: string): void;
  runAgentBuilderAssistant(message: string): Promise<void>;
  /** The draft stays as it was before the message. */
  stopAgentBuilderAssistant(): void;
}

/** The view whose conversation is on screen. */
export interface AskView {
  /** The active page, else `homeViewId` on Home, else the empty text. */
  viewId(): string;
  isPrivate(viewId?: string): boolean;
  /** The address of the view's page, else of the one on screen, if a question may be about it; else the empty text. */
  readablePageUrl(viewId?: string): string;
}

export interface AskSession extends AskView, AskTurns, AskPages, AgentBuilderChat {
  readonly threads: AskThreads;
  /** The thread on screen. */
  thread(): AskThread;
}

/** The parts of the page that the session works with. It asks for none before it is used. */
export interface AskSessionPage extends TaskRestorePage {
  readonly billing: BillingOperations;
  readonly voice: VoiceOperations;
}

export interface AskSessionFeature {
  readonly homeViewId: string;
  create(page: AskSessionPage): AskSession;
}
