import type { GenericApiConnection } from '#shared/providers/site-access.ts';
import type { SkillInputs } from '#shared/skills/skill-values.ts';
import type { ActionId } from '#shared/turns/action-definitions.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { PreparedChatAttachment } from '#shared/turns/attachments.ts';
import type { EvidenceCache, PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import type { SaidMessage } from '#shared/turns/history.ts';
import type { PlannedTask, PlannedTurn, TaskInputs } from '#shared/turns/plan.ts';
import type {
  ConnectionSelection,
  MusicService,
  ScreenContext,
  TurnContinuation,
} from '#shared/turns/request.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { WorkflowDefinition } from '#shared/workflows/definition.ts';
import type { AskedPage, BrowserLocks } from '../../browser/contract.ts';
import type { PersonalAgentProfile } from '../../hosted/ai/scope/agent-context.ts';
import type { BrowserPage, BrowserRuntime } from '../../runtime/browser-runtimes.ts';
import type { WaitingTask } from '../conversation/waiting-tasks.ts';
import type { InlineExecutionContext } from '../redaction/inline-secrets.ts';
import type { InlineJiraCredential } from '../redaction/jira-credential.ts';

/**
 * Plans what the user asked for and carries it out. It knows nothing of requests, streams and history: the turn
 * around it hands it everything, and makes of its result what the user sees. What it was cancelled by, its progress
 * and the text of its answer follow the work by themselves.
 */
export interface AgentTurnCore {
  /** Without a runtime the browser was not ready in time; `resolveRuntime` waits for it. */
  runAgentTurn(browserRuntime: BrowserRuntime | null, options: AgentTurnOptions): Promise<AgentTurnResult>;
  /** Runs one action of the catalog, for whoever needs just that. */
  runKnownAction(
    browserRuntime: BrowserRuntime | null,
    action: ActionId,
    parameters: SkillInputs,
    turn?: Partial<AgentTurnOptions>,
  ): Promise<TaskExecution>;

  /** Goes on with a task of several steps after the approved one. It may come to another that needs approval. */
  runTaskPlanContinuation(
    browserRuntime: BrowserRuntime | null,
    continuation: PlannedTask,
    execution: TaskExecution,
    options: TaskPlanContinuationOptions,
  ): Promise<TaskExecution>;
  /** The task that waits for the user after an execution. */
  pendingTaskForExecution(
    execution: TaskExecution | null,
    pendingTask: PendingTask | null,
  ): PendingTask | null;
}

export interface TaskPlanContinuationOptions {
  /** The page that the question was about, if it is still open. */
  readonly activeBrowserPage: BrowserPage | null;
  readonly activeBrowserUrl: string | null;
  readonly activePageContext: boolean;
  /** The files of the question that the task began with. */
  readonly conversationAttachments: readonly PreparedChatAttachment[];
  readonly conversationMessages: readonly SaidMessage[];
  /** Null in a private turn. */
  readonly resolveProviderTurn: ResumeConnectedProviderTurn | null;
}

export interface AgentTurnOptions extends BrowserLocks, TurnCallbacks {
  /** The profile's folder. */
  readonly rootDir: string;
  readonly threadId: string;
  /** Without the secrets that the user may have typed. */
  readonly message: string;
  readonly conversationMessages: readonly SaidMessage[];
  readonly personalAgentProfile: PersonalAgentProfile | null;
  /** Files that came with this message. */
  readonly chatAttachments: readonly PreparedChatAttachment[];
  /** Those, or else the last ones of the conversation; once the plan is made, those of the task that it goes on with. */
  readonly conversationAttachments: readonly PreparedChatAttachment[];

  /** What the person was asked last; once the plan is made, what it goes on with. */
  readonly pendingTask: PendingTask | null;
  /** Once the plan is made: whether it changes that task or goes on with it. */
  readonly isContinued?: boolean;
  /** Whether the message asks for one thing. Asked again as a whole, any other would have a part of it done twice. */
  readonly isOneStep?: boolean;
  /** All that waits in the conversation, that task last. */
  readonly waiting: readonly WaitingTask[];
  readonly evidenceCache: EvidenceCache | null;
  readonly continuation: TurnContinuation | null;
  readonly connectionSelection: ConnectionSelection | null;
  readonly nativeWorkspace: string | null;

  readonly resolveRuntime: () => Promise<BrowserRuntime>;
  /** For work that moves from page to page. Returns what lets the page go. */
  readonly acquireBrowserPageLock: (page: BrowserPage) => Promise<() => void>;
  readonly activeBrowserUrl: string | null;
  /** The page of the tab that the request names. */
  readonly activeBrowserPage: BrowserPage | null;
  /** The turn is about the page the user is looking at. */
  readonly activePageContext: boolean;
  /** What that page said when the turn began: the user may follow a link while it is planned. */
  readonly pageWhenAsked?: Promise<AskedPage | null>;
  /** When it did. */
  readonly askedAt?: number;
  /** The last step that was approved has perhaps just happened, and may still lead its page on. */
  readonly isStepUnconfirmed?: boolean;
  readonly sourceWebsiteUrl: string | null;
  readonly screenContext: ScreenContext | null;

  readonly goalEffect: 'read' | null;
  /** The user wants the website used in place of a connected app. */
  readonly providerRouteChoice: 'browser' | null;
  readonly responseMode: 'voice' | 'display';
  readonly applicationFill: boolean;
  readonly launchContext: TrustedLaunchContext | null;
  readonly preferredMusicService: MusicService | null;

  /** Places on the web that the user has at hand. */
  readonly savedApps: readonly BrowserDestination[];
  readonly savedWorkflows: readonly WorkflowDefinition[];
  readonly apiConnections: readonly GenericApiConnection[];
  readonly inlineJiraCredential: InlineJiraCredential | null;
  readonly inlineExecutionContext: InlineExecutionContext | null;
}

/** What the core leaves to the turn around it. With null it goes on by itself. */
export interface TurnCallbacks {
  /** The person has refused some of what waits. That holds even if this turn is stopped before its answer. */
  readonly endRefusedTasks: (planned: PlannedTurn) => Promise<void>;
  /** Called when it is known whether the message goes on with the task that waits. */
  readonly onUnderstood: (planned: PlannedTurn) => void;
  /** Has the automation that waits go on with its step as it is planned now. Null when the plan is not for it. */
  readonly goOnWithRun: (planned: PlannedTurn) => Promise<AgentTurnResult | null>;
  readonly replaySavedWorkflow: (candidate: { readonly id: string }) => Promise<AgentTurnResult | null>;
  /** This and the others below are null in a private turn. */
  readonly resolveGenericBrowserTurn:
    | ((request: {
        readonly planned: PlannedTurn;
        readonly activeTab?: { readonly url?: string | null } | null;
        /** `mcp` asks connected apps only, `browser` plans of the hosted planner only. */
        readonly phase?: 'all' | 'mcp' | 'browser';
      }) => Promise<AgentTurnResult | null>)
    | null;
  readonly resumeConnectedProviderTurn: ResumeConnectedProviderTurn | null;
  /** Runs actions that have a service of their own. */
  readonly canonicalActionRunner:
    | ((request: {
        readonly browserRuntime: BrowserRuntime | null;
        readonly action: ActionName;
        readonly params: TaskInputs;
      }) => Promise<TaskExecution | null>)
    | null;
}

export type ResumeConnectedProviderTurn = (request: {
  readonly planned: PlannedTurn;
  readonly message: string;
  readonly userRequest?: string;
  readonly completedOperations?: readonly unknown[];
  readonly approvedCalls?: unknown;
}) => Promise<AgentTurnResult | null>;

/** A research task of the catalog, in the catalog's own words. */
export interface TrustedLaunchContext {
  readonly type: 'catalog_workflow';
  readonly workflowId: string;
  readonly capability: 'direct_answer.research';
  readonly instruction: string;
}

/** A site that the user saved, visits or has a skill for. */
export interface BrowserDestination {
  readonly id: string;
  readonly title?: string;
  readonly url: string;
  readonly domain: string;
  readonly source: string;
  /** Names by which the user may call it. */
  readonly aliases: readonly string[];
}
