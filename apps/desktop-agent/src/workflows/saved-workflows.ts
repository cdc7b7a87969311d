import type { BrowserTaskContext } from '#shared/ai/facts/browser-decision.ts';
import type { SandboxBrowserPlan } from '#shared/browser/plan.ts';
import type { EvidenceCache, PendingTask } from '#shared/turns/execution.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { WorkflowDefinition, WorkflowReplay } from '#shared/workflows/contract.ts';
import type { BrowserPage, BrowserRuntime } from '../runtime/browser-runtimes.ts';
import type { AgentTurnOptions } from '../turns/core/types.ts';

/** What a turn needs of the workflows that the user saved or may use. */
export interface SavedWorkflows {
  /** The one with recorded steps whose request is the message, word for word. */
  findRecordedWorkflow(message: string): Promise<WorkflowDefinition | null>;
  /** The workflow made of skills whose request is the message, word for word. */
  findComposedWorkflow(message: string): Promise<WorkflowDefinition | null>;
  listUserWorkflows(): Promise<readonly WorkflowDefinition[]>;
  getUserWorkflow(id: string): Promise<WorkflowDefinition | null>;
  /** A workflow by its id, also one of others. */
  getWorkflow(id: string): Promise<WorkflowDefinition | null>;

  /** Fails when the steps no longer lead where they led. */
  replayRecordedWorkflow(workflow: WorkflowDefinition, options: ReplayOptions): Promise<WorkflowReplay>;
  recordedWorkflowTaskResult(
    workflow: WorkflowDefinition,
    replay: WorkflowReplay,
    timing: { readonly startedAt: string; readonly totalMs: number },
  ): AgentTurnResult;
  evidenceFromRecordedReplay(workflow: WorkflowDefinition, replay: WorkflowReplay): EvidenceCache;
  /** Asks the user to show the steps that are missing. */
  recordedFollowupTeachingResult(turn: {
    readonly message: string;
    readonly startedAt: string;
    readonly workflow: WorkflowDefinition;
    readonly result: AgentTurnResult;
  }): AgentTurnResult;

  /** Those of the conversation's runs that wait, so that the next message can change their steps or call them off. */
  findWaitingRuns(runIds: readonly string[]): Promise<readonly WaitingRun[]>;
  /** The steps that the person has refused while the others of their runs went on, or still wait. */
  findRefusedSteps(runIds: readonly string[]): Promise<readonly RefusedStep[]>;

  executeKnownComposedWorkflowTurn(turn: KnownComposedTurn): Promise<AgentTurnResult | null>;
  /** Puts a workflow together where the plan asks for one. */
  executeComposedWorkflowTurn(turn: ComposedTurn): Promise<AgentTurnResult | null>;
  /** Runs the browser steps that the hosted planner wrote. */
  executeBackendWorkflowPlan(turn: BackendPlanTurn): Promise<AgentTurnResult | null>;
}

export interface RefusedStep {
  readonly runId: string;
  readonly name: string;
  /** The beginning of what it was to send. */
  readonly about: string;
}

/** A run whose next steps wait for approval, or the one of them that has a question. */
export interface WaitingRun {
  /** What the person calls it. */
  readonly name: string;
  /** Those steps, each as if a turn had proposed it. */
  readonly steps: readonly { readonly id: string; readonly name: string; readonly task: PendingTask }[];
  /** Whether anything is left to do once these and the others that wait are done. Then nothing outside the run can take their place. */
  hasMoreAfter(stepIds: readonly string[]): boolean;
  /** Goes on with the run, its steps as they are planned now. Null when the plan is for something else. */
  goOn(
    planned: PlannedTurn,
    turn: { readonly message: string; readonly stepIds: readonly string[] | null },
  ): Promise<AgentTurnResult | null>;
  /** The steps can be approved no more; the run asks anew for the others. False when they were decided meanwhile. */
  giveUp(why: 'refused' | 'replaced', stepIds: readonly string[]): Promise<boolean>;
}

export interface ReplayOptions {
  /** The page that the user watches. Without one the replay opens its own: what is open elsewhere is in use. */
  readonly page?: BrowserPage | null;
  readonly acquireBrowserPageLock: (page: BrowserPage) => Promise<() => void>;
  /** The page was there before. It is loaded anew, unless it holds what the person has written: then nothing runs. */
  readonly isInUse?: boolean | undefined;
  /** For a test on the page on which it was just recorded. */
  readonly startsAnew?: boolean | undefined;
  /** Once verified, it goes to the community's review. */
  readonly submitForReview?: boolean | undefined;
}

export interface KnownComposedTurn {
  readonly workflow: WorkflowDefinition;
  readonly message: string;
  readonly startedAt: string;
}

export interface ComposedTurn
  extends Pick<AgentTurnOptions, 'message' | 'activeBrowserPage' | 'captureStableBrowserPage'> {
  readonly browserRuntime: BrowserRuntime | null;
  readonly planned: PlannedTurn;
  readonly activeTab: { readonly url?: string | null } | null;
  readonly startedAt: string;
}

export interface BackendPlanTurn {
  readonly browserRuntime: BrowserRuntime | null;
  readonly message: string;
  readonly startedAt: string;
  readonly backendPlan: BackendPlan;
  readonly browserPage: BrowserPage;
  readonly taskContext: BrowserTaskContext;
  /** What the task changes in a connected app stays to be done there. */
  readonly requiresConnectedProviderCompletion: boolean;
}

/** What the hosted planner says of a task, as far as a turn reads it. */
export interface BackendPlan {
  /** `verified_workflow` when the steps are those of a workflow that it knows to work. */
  readonly source?: string;
  /** The action that it takes the task for. */
  readonly intent?: string;
  readonly domain?: string;
  readonly assistantMessage?: string;
  readonly startDecision?: 'execute' | 'inspect' | 'ask' | null;
  readonly clarificationQuestion?: string | null;
  readonly missingFields?: readonly string[];
  readonly workflow?: { readonly id: string; readonly version: number } | null;
  /** Null when it chose no way through the browser. */
  readonly plan?: SandboxBrowserPlan | null;
  readonly model?: unknown;
}
