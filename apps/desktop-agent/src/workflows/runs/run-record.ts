// How a run's record begins, and the small changes that the engine makes to it from several places.
import { randomUUID } from 'node:crypto';

import { type EveryMember, isOneOf, type JsonRecord, textOf, withoutAbsent } from '#shared/checks.ts';
import type {
  PendingApproval,
  WorkflowDefinition,
  WorkflowRun,
  WorkflowSnapshot,
  WorkflowStep,
  WorkflowStepRun,
} from '#shared/workflows/contract.ts';
import { redactSensitiveWorkflowOutputs } from '#shared/workflows/redaction.ts';
import { executionFailure } from '../../execution/failure.ts';
import { digest } from '../../hosted/digest.ts';
import type { SkillExecutionResult } from '../../skills/contract.ts';
import { applySchemaDefaults } from './bindings.ts';
import { preparedPost } from './prepared-post.ts';

/** How a run stands when it goes no further. */
export type StopState = Pick<WorkflowRun, 'status' | 'message' | 'pending' | 'failure'>;

export function createRun(
  definition: WorkflowDefinition,
  inputs: JsonRecord,
  todoId: string | null,
): WorkflowRun {
  const workflow = workflowSnapshot(definition);
  const { id, source, agentId, agentVersion, agentRevision, authoring } = definition;
  const now = new Date();
  return {
    id: `workflow-run-${now.getTime().toString(36)}-${randomUUID().slice(0, 8)}`,
    workflowId: id,
    ...(isOneOf(source, ['internal', 'agent_catalog']) && { automationId: id }),
    ...(agentId && { agentId, agentVersion, agentRevision }),
    workflowVersion: workflow.schemaVersion,
    definitionHash: authoring?.definitionHash ?? null,
    definitionRevision: authoring?.revision ?? null,
    workflowName: workflow.name,
    workflow,
    todoId,
    status: 'pending',
    inputs: applySchemaDefaults(workflow.inputs, inputs),
    output: {},
    approvedStepIds: [],
    stepRuns: workflow.steps.map(pendingStepRun),
    createdAt: now.toISOString(),
    updatedAt: now.toISOString(),
    completedAt: null,
    message: null,
    pending: null,
    failure: null,
  };
}

function workflowSnapshot(definition: WorkflowDefinition): WorkflowSnapshot {
  return structuredClone({
    id: definition.id,
    agentId: definition.agentId ?? null,
    name: definition.name || definition.command || definition.id,
    schemaVersion: Number(definition.schemaVersion) || 2,
    risk: definition.risk ?? 'navigation',
    inputs: definition.inputs ?? null,
    authoring: definition.authoring ?? null,
    authoringDraftId: definition.authoringDraftId ?? null,
    confirmation: definition.confirmation ?? null,
    steps: (definition.steps ?? []).map(({ id, name = null, skillId, inputs = {}, forEach, risk, when }) =>
      withoutAbsent({ id, name, skillId, inputs, forEach, risk, when } satisfies EveryMember<
        Omit<WorkflowStep, 'inputLabels'>
      >),
    ),
  });
}

function pendingStepRun({ id, skillId, name = null }: WorkflowStep): WorkflowStepRun {
  return {
    id,
    skillId,
    name,
    status: 'pending',
    attempts: 0,
    input: null,
    output: null,
    iterations: [],
    sensitiveOutputFields: [],
    message: null,
    error: null,
    startedAt: null,
    completedAt: null,
  };
}

export function stepRunOf({ stepRuns }: WorkflowRun, stepId: string): WorkflowStepRun {
  const stepRun = stepRuns.find(({ id }) => id === stepId);
  if (!stepRun) throw new Error(`The run has no step ${stepId}.`);
  return stepRun;
}

/**
 * What ties an approval to a run. Made of the redacted one, so that it is the same before and after the run was stored.
 */
export function workflowApprovalHash(run: WorkflowRun): string {
  const { inputs, output } = redactSensitiveWorkflowOutputs(run);
  return digest({ inputs, output });
}

export const asksStepByStep = ({ workflow }: WorkflowRun) => workflow.confirmation?.timing === 'before_step';

/** Asks for the approval of steps. The `note` says why they are asked about again. */
export function approvalRequest(
  run: WorkflowRun,
  request: Pick<PendingApproval, 'steps' | 'review' | 'preview'>,
  note: string | null = null,
): PendingApproval {
  const { confirmation } = run.workflow;
  const ofSteps = request.steps.flatMap(({ id }) => {
    const step = run.workflow.steps.find((one) => one.id === id);
    const { told: ofPost } = (step && preparedPost(run, step)?.post) ?? {};
    return stepRunOf(run, id).approvalPreparation?.message || textOf(ofPost) || [];
  });
  const told = [note ?? [], ofSteps].flat();
  return {
    type: 'approval',
    token: randomUUID(),
    inputHash: workflowApprovalHash(run),
    confirmation,
    ...request,
    ...(told.length > 0 && {
      confirmation: {
        ...confirmation,
        message: [...new Set([confirmation?.message, ...told])].filter(Boolean).join('\n\n'),
      },
    }),
  };
}

/** What the run goes on with by itself, as soon as it has what it waits for. */
export const approvedAhead = ({ stepRuns, approvedStepIds }: WorkflowRun) =>
  stepRuns.filter(({ id, status }) => status === 'pending' && approvedStepIds.includes(id));

export function withdrawApproval(run: WorkflowRun, stepId: string): void {
  run.approvedStepIds = run.approvedStepIds.filter((id) => id !== stepId);
}

/** Takes back the final approval when a step stops for input: one of exactly what was to be done no longer holds. */
export function clearFinalApprovalForStep(run: WorkflowRun, stepRun: WorkflowStepRun): void {
  if (stepRun.approvalPreparation || run.workflow.confirmation?.final) withdrawApproval(run, stepRun.id);
  delete stepRun.approvalPreparation;
}

/** Marks the step as failed, and tells how the run then stands. */
export function failedStepState(
  stepRun: WorkflowStepRun,
  message: string,
  result?: SkillExecutionResult,
): StopState {
  const completedAt = new Date().toISOString();
  Object.assign(stepRun, { status: 'failed', message, error: result?.error || message, completedAt });
  const failure = result && {
    ...(result.outcomeUnknown === true && { outcomeUnknown: true as const }),
    ...(result.retryable === false && { retryable: false as const }),
    reason: result.reason ?? null,
    supportCode: result.supportCode ?? null,
    status: Number(result.status) || null,
  };
  return { status: 'failed', message, pending: null, failure: failure ?? null };
}

/** What was thrown, as a skill's result. */
export function failureResult(error: unknown): SkillExecutionResult & { readonly message: string } {
  const { message, retryable, outcomeUnknown, execution } = executionFailure(error);
  return { ok: false, message, error: message, retryable, outcomeUnknown, reason: execution?.reason };
}

/**
 * Whether a step's result asks for input. Whoever is to look whether a write arrived has none to give: after an answer
 * it would be made again.
 */
export function needsInput({
  needsUserInput,
  status,
  outcomeUnknown,
}: Partial<SkillExecutionResult>): boolean {
  return !outcomeUnknown && (needsUserInput === true || status === 'needs_input');
}
