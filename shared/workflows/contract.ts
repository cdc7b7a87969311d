import type { PolicySection, PolicySnapshot } from '../app/contract.ts';
import type { JsonRecord } from '../checks.ts';
import type { AreaContract, Ok } from '../contracts/area-contract.ts';
import type { ActionName } from '../turns/action-names.ts';
import type { AgentTurnResult } from '../turns/result.ts';
import type {
  LibraryWorkflow,
  PromotedWorkflow,
  PublicWorkflow,
  WorkflowDefinition,
  WorkflowFields,
} from './definition.ts';
import type { WorkflowRecording, WorkflowReplay } from './recording.ts';
import type { WorkflowRun, WorkflowSnapshot } from './run.ts';

export * from './definition.ts';
export type * from './recording.ts';
export * from './run.ts';

/** A saved workflow, as far as composers offer it. */
export interface ListedWorkflow {
  readonly id: string;
  readonly name?: string;
  readonly command?: string;
  readonly originalQuery?: string;
  readonly source?: string;
  readonly createdAt?: string;
  readonly lastRunAt?: string | null;
  readonly steps?: readonly { readonly skillId?: string }[] | null;
  readonly domain?: string;
  readonly contextUrl?: string | null;
  readonly browserStartUrl?: string | null;
  readonly recording?: { readonly startUrl?: string } | null;
  /** The pages beside which it is offered, besides those of its own site. */
  readonly browserSuggestion?: {
    readonly label?: string;
    readonly domains?: readonly string[];
    readonly scope?: string;
  };
  /** The input that takes the page on screen. */
  readonly browserContextInput?: string;
}

/** The workflows of one site. */
export interface WorkflowGroup {
  readonly domain: string;
  readonly workflows: readonly LibraryWorkflow[];
}

/** The recorded workflow that a command would replay. */
export interface RecordedWorkflowMatch {
  readonly id: string;
  readonly name: string;
  readonly command: string;
  readonly browserStartUrl: string;
}

/** A failure that says whether the same request may work next time. */
export interface WorkflowRefusal {
  readonly ok: false;
  readonly error: string;
  readonly errorCode: string;
  readonly retryable: boolean;
}

/** The inputs of a run could not be made of the request in the user's own words. No run was created. */
export interface InputsNotPrepared {
  readonly ok: false;
  readonly error: string;
  readonly inputPreparation: {
    readonly needsUserInput: boolean;
    readonly clarification: { readonly message: string; readonly fields: readonly string[] } | null;
    readonly retryable: boolean;
  };
}

export type AuthoringResult =
  | Ok<{ status: 'ready'; draftId: string; workflow: WorkflowDefinition; message: string }>
  | { readonly ok: false; readonly status: 'needs_input' | 'unsupported'; readonly message: string };

/** The whole text so far of an answer that a step is writing. */
export interface RunProgress {
  readonly type: 'answer_delta';
  readonly text: string;
}

/** The run as it stopped or ended, with its sensitive outputs, and the to-do that mirrors it. */
export type RunReply = Ok<{ run: WorkflowRun; todo: { readonly id: string } | null }>;

type OneWorkflow = Ok<{ workflow: WorkflowDefinition }>;

export interface WorkflowsContract extends AreaContract {
  events: {
    /** One of the person's own automations was saved, run, changed or deleted, wherever that was. */
    workflowsChanged: undefined;
  };
  methods: {
    /** Records the selected page of the calling window, in place of whatever was being recorded. */
    startWorkflowRecording(): Ok<{ startUrl: string; isFilledIn: boolean }>;
    stopWorkflowRecording(): Ok<{ recording: WorkflowRecording }>;
    cancelWorkflowRecording(): Ok<object>;
  };
  routes: {
    'GET /api/workflows': {
      result: Ok<{
        groups: readonly WorkflowGroup[];
        presentation: PolicySnapshot<PolicySection<'workflowLibrary'>>;
      }>;
    };
    'GET /api/workflows/promoted': { result: Ok<{ workflows: readonly PromotedWorkflow[] }> };
    'GET /api/workflows/public/*': { result: Ok<{ workflow: PublicWorkflow }> };
    'POST /api/workflows': { body: WorkflowFields; result: OneWorkflow | WorkflowRefusal };
    'POST /api/workflows/update': { body: WorkflowFields & { id: string }; result: OneWorkflow };
    'POST /api/workflows/pin': { body: { id: string; pinned: boolean }; result: OneWorkflow };
    'POST /api/workflows/delete': { body: { id: string }; result: OneWorkflow };
    'POST /api/workflows/delete-many': {
      body: { ids: readonly string[] };
      result: Ok<{ workflows: readonly WorkflowDefinition[] }>;
    };

    'GET /api/workflow-runs': { result: Ok<{ runs: readonly WorkflowRun[] }> };
    /** `interrupted`: the runtime ended in the middle of it, and only a resume lets it go on. */
    'GET /api/workflow-runs/*': { result: Ok<{ run: WorkflowRun; interrupted?: boolean }> };
    'POST /api/workflows/run': {
      body: {
        id: string;
        inputs?: JsonRecord;
        /** For the workflow of an agent. */
        agentId?: string;
        agentRevision?: string;
        /** The tab from which it was launched. */
        activeBrowserPageId?: string | null;
      };
      progress: RunProgress;
      result: RunReply | InputsNotPrepared;
    };
    'POST /api/workflows/resume': {
      body: {
        runId: string;
        inputs?: JsonRecord;
        approved?: boolean;
        approvalToken?: string;
        /** A no to what the token stands for ends the run. */
        refused?: boolean;
        /** What the user wrote instead of pressing a button. Only a plain no does anything. */
        reply?: string;
        retry?: boolean;
        /** The conversation in which the user may write meanwhile. */
        threadId?: string;
      };
      progress: RunProgress;
      /** `isAnswer`: the reply was a yes or a no, and asks for nothing else. */
      result: RunReply & { isAnswer?: boolean };
    };

    /** Keeps what the person is changing in what the token stands for. */
    'POST /api/workflows/draft': {
      body: { runId: string; approvalToken: string; draft: JsonRecord };
      result: { ok: true };
    };

    /** Stops a run that goes on, whichever window has let it. Its resumption answers how it then stands. */
    'POST /api/workflows/stop': { body: { runId: string }; result: Ok<{ stopped: boolean }> };

    'POST /api/workflows/author': {
      body: { instructions: string; workflowId?: string | null };
      result: AuthoringResult;
    };
    /** The drafted workflow, for a launch that another page relays. */
    'POST /api/workflows/author/draft': { body: { draftId: string }; result: OneWorkflow };
    'POST /api/workflows/author/save': { body: { draftId: string }; result: OneWorkflow };
    'POST /api/workflows/author/run': {
      body: { draftId: string; inputs?: JsonRecord };
      progress: RunProgress;
      result: RunReply;
    };

    'POST /api/workflows/match-recorded': {
      body: { command: string };
      result: Ok<{ workflow: RecordedWorkflowMatch | null }>;
    };
    'POST /api/workflows/validate-recording': {
      body: WorkflowFields;
      /** `replaces` names the automation whose steps would be gone once this one is saved. */
      result:
        | Ok<{ validation: { stepCount: number; risk?: string; complete: boolean; replaces?: string } }>
        | WorkflowRefusal;
    };
    'POST /api/workflows/run-recorded': {
      /** It works on the page of this id: the one beside the task. `startsAnew` loads that afresh. */
      body: { id: string; submitForReview?: boolean; startsAnew?: boolean; activeBrowserPageId?: string };
      result: Ok<{ result: WorkflowReplay; taskResult: AgentTurnResult }> | WorkflowRefusal;
    };
    'POST /api/workflows/submit-recorded': { body: { id: string }; result: Ok<{ result: WorkflowReplay }> };
  };
  execution: {
    workflowId?: string;
    recordedWorkflowId?: string;
    workflowRunId?: string;
    /** The connection that it waits for. A saved task doesn't keep that much of `run`. */
    pendingIntegration?: string | null;
    /** The to-do that mirrors that run. */
    todoId?: string | null;
    workflow?: WorkflowSnapshot;
    extractedData?: unknown;
    /** How the run of a workflow stands. */
    run?: WorkflowRun | JsonRecord | null;
  };
  plan: {
    /** The task needs several skills put together. */
    workflow_required?: unknown;
  };
  task: {
    /** The user is asked to show the steps; `suggestedAction` is what they are for. */
    recordWorkflow?: boolean;
    suggestedAction?: ActionName;
    parentWorkflowId?: string;
    recordedWorkflowId?: string;
    resumeAfterLogin?: boolean;
    missingFields?: readonly string[];
    iterativeResearchRetry?: boolean;
    connectedProviderContinuation?: boolean;
  };
}
