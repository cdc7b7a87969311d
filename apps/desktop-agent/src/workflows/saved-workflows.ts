import type { JsonRecord } from '#shared/checks.ts';
import type { EvidenceCache } from '#shared/turns/execution.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { BrowserTaskContext } from '../browser/contract.ts';
import type { BrowserPage, BrowserRuntime } from '../runtime/browser-runtimes.ts';
import type { AgentTurnOptions, SavedWorkflow } from '../turns/core/types.ts';

/** What a turn needs of the workflows that the user saved or may use. */
export interface SavedWorkflows {
  /** The one with recorded steps whose request is the message, word for word. */
  findRecordedWorkflow(message: string): Promise<SavedWorkflow | null>;
  /** The same of workflows that are made of skills. */
  findComposedWorkflow(message: string): Promise<SavedWorkflow | null>;
  listUserWorkflows(): Promise<readonly SavedWorkflow[]>;
  getUserWorkflow(id: string): Promise<SavedWorkflow | null>;
  /** Also those of others. */
  getWorkflow(id: string): Promise<SavedWorkflow | null>;
  /** Leaves the steps that may be repeated. */
  sanitizeRecording(recording: unknown): { readonly steps: readonly JsonRecord[] };

  /** Fails when the steps no longer lead where they led. */
  replayRecordedWorkflow(
    workflow: SavedWorkflow,
    options: { readonly acquireBrowserPageLock: (page: BrowserPage) => Promise<() => void> },
  ): Promise<WorkflowReplay>;
  recordedWorkflowTaskResult(
    workflow: SavedWorkflow,
    replay: WorkflowReplay,
    timing: { readonly startedAt: string; readonly totalMs: number },
  ): AgentTurnResult;
  evidenceFromRecordedReplay(workflow: SavedWorkflow, replay: WorkflowReplay): EvidenceCache;
  /** Asks the user to show the steps that are missing. */
  recordedFollowupTeachingResult(turn: {
    readonly message: string;
    readonly startedAt: string;
    readonly workflow: SavedWorkflow;
    readonly result: AgentTurnResult;
  }): AgentTurnResult;

  executeKnownComposedWorkflowTurn(turn: {
    readonly workflow: SavedWorkflow;
    readonly message: string;
    readonly startedAt: string;
  }): Promise<AgentTurnResult | null>;
  /** Puts a workflow together where the plan asks for one. */
  executeComposedWorkflowTurn(
    turn: Pick<AgentTurnOptions, 'message' | 'activeBrowserPage' | 'captureStableBrowserPage'> & {
      readonly runtime: BrowserRuntime | null;
      readonly planned: PlannedTurn;
      readonly activeTab: { readonly url?: string | null } | null;
      readonly startedAt: string;
    },
  ): Promise<AgentTurnResult | null>;
  /** Runs the browser steps that the hosted planner wrote. */
  executeBackendWorkflowPlan(turn: {
    readonly runtime: BrowserRuntime | null;
    readonly message: string;
    readonly startedAt: string;
    readonly backendPlan: BackendPlan;
    readonly browserPage: BrowserPage;
    readonly taskContext: BrowserTaskContext;
    /** What the task changes in a connected app stays to be done there. */
    readonly requiresConnectedProviderCompletion: boolean;
  }): Promise<AgentTurnResult | null>;
}

export interface WorkflowReplay {
  readonly answer?: string;
  readonly url?: string;
  readonly title?: string;
  readonly visibleText?: string;
  readonly needsLogin?: boolean;
  readonly [extra: string]: unknown;
}

/** A browser plan as the hosted planner gives it. */
export interface BackendPlan {
  readonly intent?: string;
  readonly plan?: { readonly page_url?: string | null; readonly [extra: string]: unknown };
  readonly [extra: string]: unknown;
}

const nothing = async () => null;

function unavailable(): never {
  throw new Error('Workflows are not available.');
}

/** For as long as no workflow can be saved. */
export const noSavedWorkflows: SavedWorkflows = Object.freeze({
  findRecordedWorkflow: nothing,
  findComposedWorkflow: nothing,
  listUserWorkflows: async () => [],
  getUserWorkflow: nothing,
  getWorkflow: nothing,
  sanitizeRecording: () => ({ steps: [] }),
  replayRecordedWorkflow: async () => unavailable(),
  recordedWorkflowTaskResult: unavailable,
  evidenceFromRecordedReplay: unavailable,
  recordedFollowupTeachingResult: unavailable,
  executeKnownComposedWorkflowTurn: nothing,
  executeComposedWorkflowTurn: nothing,
  executeBackendWorkflowPlan: nothing,
} satisfies SavedWorkflows);
