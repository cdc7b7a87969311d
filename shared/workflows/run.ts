// The durable record of one execution of a composed workflow. Only the runtime's run engine changes it.

import { type JsonRecord, membersOf, textOf } from '../checks.ts';
import type { InvitationPlan } from '../integrations/contract.ts';
import type { RiskLevel } from '../risk-levels.ts';
import type { Reason } from '../turns/reasons.ts';
import type { InputSchema, WorkflowAuthoring, WorkflowConfirmation, WorkflowStep } from './definition.ts';

export type WorkflowRunStatus =
  'pending' | 'running' | 'needs_input' | 'needs_approval' | 'completed' | 'failed';

export interface WorkflowRun {
  readonly id: string;
  readonly workflowId: string;
  /** The workflow's id again, where it is one of a catalog. */
  readonly automationId?: string;
  readonly agentId?: string;
  readonly agentVersion?: string | number;
  readonly agentRevision?: string;
  readonly workflowVersion: number;
  readonly definitionHash: string | null;
  readonly definitionRevision: number | null;
  readonly workflowName: string;
  readonly workflow: WorkflowSnapshot;
  /** The to-do that mirrors it. */
  readonly todoId: string | null;
  status: WorkflowRunStatus;
  inputs: JsonRecord;
  /** What each step gave, by the step's id; a list for a step with `forEach`. */
  readonly output: JsonRecord;
  /** The steps whose approval is held now. */
  approvedStepIds: string[];
  readonly stepRuns: readonly WorkflowStepRun[];
  readonly createdAt: string;
  updatedAt: string;
  completedAt: string | null;
  message: string | null;
  pending: WorkflowRunPending | null;
  failure: WorkflowRunFailure | null;
}

/** The copy of the definition that a run executes. Later edits of the workflow don't reach it. */
export interface WorkflowSnapshot {
  readonly id: string;
  readonly agentId: string | null;
  readonly name: string;
  readonly schemaVersion: number;
  readonly risk: RiskLevel;
  readonly inputs: InputSchema | null;
  readonly authoring: WorkflowAuthoring | null;
  readonly authoringDraftId: string | null;
  confirmation: WorkflowConfirmation | null;
  steps: readonly WorkflowStep[];
}

export interface WorkflowStepRun {
  readonly id: string;
  readonly skillId: string;
  readonly name: string | null;
  status: 'pending' | 'running' | 'completed' | 'skipped' | 'needs_input' | 'failed';
  /** How often its skill was called. */
  attempts: number;
  /** With the bindings resolved. */
  input: JsonRecord | null;
  output: unknown;
  iterations: WorkflowStepIteration[];
  /** Members of the output that are never stored. */
  sensitiveOutputFields: string[];
  /** Set once it has begun. A write that was interrupted is never repeated. */
  effect?: 'read' | 'write';
  approvalPreparation?: ApprovalPreparation;
  /** The account from which it writes, as its review named it. */
  sender?: string | null;
  message: string | null;
  error: string | null;
  startedAt: string | null;
  completedAt: string | null;
}

/** One item of a step with `forEach`. */
export interface WorkflowStepIteration {
  readonly index: number;
  /** Tells whether a resumed run still finds the same item at this place. */
  readonly itemHash?: string;
  status: 'running' | 'completed' | 'needs_input' | 'failed';
  readonly input: JsonRecord;
  output: unknown;
  message: string | null;
  error?: string | null;
  readonly startedAt?: string;
  completedAt?: string | null;
}

/** What a stopped run waits for. Tell the two apart with `isPendingApproval`. */
export type WorkflowRunPending = PendingInput | PendingApproval;

export interface PendingInput {
  /** `workflow_inputs`, `skill_inputs`, `skill_input`, or the reason that a skill or its preflight gave. */
  readonly type: Reason;
  readonly fields: readonly string[];
  readonly stepId?: string;
  readonly itemIndex?: number;
  /** The service that has to be connected. */
  readonly integration?: string | null;
  /** The permissions that Google has to be asked for, and the app that they are for. */
  readonly googleAccess?: { readonly service: string; readonly permissions: readonly string[] };
}

export interface PendingApproval {
  readonly type: 'approval';
  readonly token: string;
  /** Binds the approval to the inputs and outputs with which it was asked for. */
  readonly inputHash: string;
  readonly steps: readonly {
    readonly id: string;
    readonly skillId: string;
    readonly name: string;
    /** What the step does, whatever its automation calls it. Runs from before this have none. */
    readonly skillName?: string;
  }[];
  readonly confirmation: WorkflowConfirmation | null;
  readonly review?: readonly ReviewRow[];
  /** The inputs of the step, where approvals are asked step by step. */
  readonly preview?: JsonRecord;
  /** What the person is changing in it and has not had reviewed yet. */
  readonly draft?: JsonRecord;
}

export function isPendingApproval(
  pending: WorkflowRunPending | null | undefined,
): pending is PendingApproval {
  return pending?.type === 'approval' && 'token' in pending;
}

/** What a run waits for that may be gone by now, or that it shows anew: it goes on as soon as it is resumed. */
export const RESUMABLE_STOPS = [
  'calendar_availability_unavailable',
  'calendar_conflicts_changed',
  'gmail_login_required',
  'google_calendar_login_required',
  'google_workspace_login_required',
  'google_workspace_account_changed',
  'publish_review_changed',
] as const;

/** The service that has to be connected before the run can go on, if any. */
export function pendingIntegration({ pending }: WorkflowRun): string | null {
  return (pending && 'integration' in pending && pending.integration) || null;
}

export interface ReviewRow {
  readonly label: string;
  readonly value: string;
}

export interface WorkflowRunFailure {
  /** The action may have taken effect. Such a run is never continued. */
  readonly outcomeUnknown?: true;
  readonly retryable?: false;
  readonly reason: Reason | null;
  readonly supportCode: string | null;
  /** Such as an HTTP status. */
  readonly status: number | null;
}

/** The run that waits for the person after an answer. Their next message may be about it. */
export function runWaitingAfter({ status, execution }: { status?: unknown; execution?: unknown }): string {
  return status === 'needs_input' ? textOf(membersOf(execution).workflowRunId) : '';
}

/** The failed run that an answer tells of, as long as another try does nothing twice. */
export function runToTryAgain(execution: unknown): string {
  const { reason, workflowRunId, run } = membersOf(execution);
  const { outcomeUnknown, retryable } = membersOf(membersOf(run).failure);
  const isSafe = outcomeUnknown !== true && retryable !== false;
  return reason === 'workflow_execution_failed' && isSafe ? textOf(workflowRunId) : '';
}

/** The exact write that the user is shown, and that is sent once they approve. */
export interface ApprovalPreparation {
  /** It holds only while the step's inputs have this digest. */
  readonly inputsHash: string;
  readonly calendarApiPlan: InvitationPlan;
  readonly message: string;
  readonly review: readonly ReviewRow[];
}
