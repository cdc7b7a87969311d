import type { ChatAttachment } from '#shared/turns/attachments.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { TaskPresentationContract } from '#shared/turns/history.ts';
import type {
  ConnectionSelection,
  EntrySurface,
  LaunchContext,
  TurnContinuation,
} from '#shared/turns/request.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { LaunchLease } from './task-session.ts';

/** A result as the page holds it: also while the turn still works, and with what the page found out. */
export interface TaskResult extends Partial<Omit<AgentTurnResult, 'status' | 'execution'>> {
  readonly status?: string | number;
  readonly error?: string;
  readonly errorCode?: string;
  readonly execution?: Partial<TaskExecution> | null;
  readonly creditEmailProvided?: boolean | null;
  readonly movieRecommendations?: unknown;
  readonly route?: string;
  /** How long the page waited, in milliseconds. */
  readonly clientTimings?: { readonly requestMs: number };
}

/** What a turn without a request of its own is given. */
export interface LocalTurnContext {
  readonly taskId: string;
  readonly streamTurnId: string;
  readonly userMessageId?: string;
  readonly onAnswerDelta: (text: string, agentName?: string) => void;
}

export interface AgentBriefDetails {
  readonly agentName: string;
  readonly status?: string;
  readonly brief: {
    readonly title: string;
    readonly description: string;
    readonly capabilities: readonly string[];
  };
}

export interface TaskTurnOptions {
  /** Runs in this task's own tab. */
  readonly taskId?: string;
  readonly continueTaskId?: string;
  /** Begins a task in a tab of its own that nobody looks at: the user has turned elsewhere since they asked for it. */
  readonly startsUnseen?: boolean;
  /**
   * Makes the result on this page instead of asking the runtime. The page then also does what the runtime does for its own
   * turns, such as telling the to-do how its task goes.
   */
  readonly execute?: (signal: AbortSignal, context: LocalTurnContext) => TaskResult | Promise<TaskResult>;
  readonly displayMessage?: string;
  readonly taskTitle?: string;
  readonly attachments?: readonly ChatAttachment[];
  readonly userMessageId?: string;
  readonly suppressUserMessageCount?: boolean;
  readonly suppressInitialUserMessage?: boolean;
  /** Begins by itself once the turn before it has ended: whoever is reading stays where they are. */
  readonly hasWaited?: boolean;
  readonly fixedResponse?: string;
  /** About the page shown beside the task. */
  readonly activePageContext?: boolean;
  readonly preserveBrowser?: boolean;
  readonly fromHome?: boolean;
  readonly privateSession?: boolean;
  readonly preTaskLaunchLease?: LaunchLease | null;
  readonly pendingExecution?: Partial<TaskExecution> | null;
  readonly agentBrief?: AgentBriefDetails | null;
  readonly agentDetails?: 'visible' | 'hidden';
  readonly personalAgentId?: string;
  readonly personalAgentRevision?: number;
  readonly personalAgentDraftId?: string;
  /** The agent or automation of the catalog that the task is launched with. */
  readonly launchedId?: string | undefined;
  readonly todoId?: string;
  readonly presentation?: TaskPresentationContract | null;
  readonly onTaskCreated?: (taskId: string) => void;
  readonly continuation?: TurnContinuation;
  readonly nativeWorkspace?: string;
  readonly connectionSelection?: ConnectionSelection;
  readonly providerRouteChoice?: 'browser';
  readonly goalEffect?: 'read' | null;
  readonly launchContext?: LaunchContext | null;
  readonly entrySurface?: EntrySurface;
}

export interface TaskLaunchOptions extends TaskTurnOptions {
  readonly initialAssistantMessage?: string;
  readonly agentName?: string;
  readonly forceTaskChatOpen?: boolean;
}

export interface SessionResetOptions {
  readonly preserveConversation?: boolean;
  readonly cancelRunningTask?: boolean;
  readonly preserveLastWorkspace?: boolean;
  readonly preserveTaskInteractions?: boolean;
  readonly skipBrowserClose?: boolean;
  readonly restoreHomeChrome?: boolean;
  readonly preTaskLaunchLease?: LaunchLease | null;
}
