import { type JsonRecord, listOf, textOf } from '#shared/checks.ts';
import { requiresApproval } from '#shared/risk-levels.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type {
  PendingInput,
  WorkflowRun,
  WorkflowStep,
  WorkflowStepIteration,
  WorkflowStepRun,
} from '#shared/workflows/contract.ts';
import { createRedactor, REDACTED } from '#shared/workflows/redaction.ts';
import { isOutcomeUnknown, unknownExecutionOutcome } from '../../execution/failure.ts';
import { externalOperationKey } from '../../execution/operation-key.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { currentExecution, executionProgress, withExecutionIdentity } from '../../execution/scope.ts';
import { otherAccountNote } from '../../integrations/contract.ts';
import type { SkillExecutionResult } from '../../skills/contract.ts';
import { type ItemContext, missingSchemaFields, resolveBindings, resolveStepInputs } from './bindings.ts';
import {
  approvalRequest,
  asksStepByStep,
  clearFinalApprovalForStep,
  failedStepState,
  failureResult,
  needsInput,
  type StopState,
  withdrawApproval,
} from './run-record.ts';
import { holdsSecrets } from './run-store.ts';
import { stepReview } from './step-review.ts';

const MAX_FOREACH_ITEMS = 50;

/** One call of a skill, or of its preflight. */
export interface StepCall {
  readonly skill: SkillManifest;
  readonly inputs: JsonRecord;
  readonly run: WorkflowRun;
  readonly step: WorkflowStep;
}

export type ExecuteSkill = (call: StepCall) => Promise<SkillExecutionResult | null | undefined>;

/** The account from which a skill writes now, where its review has to name that. */
export type SenderOf = (skill: SkillManifest) => Promise<string | null>;

export interface StepWork extends Omit<StepCall, 'inputs'> {
  readonly stepRun: WorkflowStepRun;
  readonly executeSkill: ExecuteSkill;
  readonly senderOf: SenderOf;
  readonly save: () => Promise<unknown>;
}

/** Runs one step, once or for each of its items. Null when it completed, else where it stopped. */
export async function executeStep(work: StepWork): Promise<StopState | null> {
  const { run, step, stepRun, skill } = work;
  const inputs = resolveStepInputs(step, skill, run);
  const items = step.forEach ? resolveBindings(step.forEach, run) : undefined;
  if (needsLostSecret(work, items)) return failedStepState(stepRun, LOST_SECRET.message, LOST_SECRET);

  const fields = step.forEach ? [] : missingSchemaFields(skill.inputSchema, inputs);
  if (fields.length > 0) {
    stepRun.input = inputs;
    if (asksStepByStep(run)) clearFinalApprovalForStep(run, stepRun);
    return stopForInput(stepRun, needsFields(fields), { type: 'skill_inputs', fields });
  }
  if (requiresApproval(step.risk)) {
    const sender = await work.senderOf(skill);
    const isOther = Boolean(sender && stepRun.sender && sender !== stepRun.sender);
    if (isOther || !run.approvedStepIds.includes(step.id)) {
      withdrawApproval(run, step.id);
      stepRun.sender = sender;
      return askForApproval(work, inputs, isOther ? otherAccountNote(sender) : null);
    }
  }

  const stop = await (step.forEach ? executeForEachStep(work, items) : executeOnce(work, inputs));
  // Such an approval covers one execution, however that ended.
  if (asksStepByStep(run)) withdrawApproval(run, step.id);
  return stop;
}

const LOST_SECRET = {
  ok: false,
  reason: 'sensitive_output_unavailable',
  retryable: false,
  message:
    'This step needs a sensitive result of an earlier step, which was not kept when the app closed. It was not run. Check what the earlier steps did before you start the automation again.',
} as const;

/**
 * Whether a step needs a secret that is gone. After a restart only the mark is left of a sensitive output,
 * and that must not be sent in its place.
 */
function needsLostSecret({ run, step }: StepWork, items: unknown): boolean {
  if (!holdsSecrets(run)) return false;
  const contexts = Array.isArray(items) ? items.map((item) => ({ item })) : [{}];
  const values = contexts.map((context) => resolveBindings(step.inputs, run, context));
  return items === REDACTED || JSON.stringify(values).includes(REDACTED);
}

function askForApproval({ run, step, skill }: StepWork, inputs: JsonRecord, note: string | null): StopState {
  const name = step.name || skill.name;
  const steps = [{ id: step.id, skillId: skill.id, name, skillName: skill.name }];
  return {
    status: 'needs_approval',
    message: run.workflow.confirmation?.message || `Review and approve ${name}.`,
    pending: approvalRequest(run, { steps, preview: inputs, review: stepReview(run, step, skill) }, note),
    failure: null,
  };
}

async function executeOnce(work: StepWork, inputs: JsonRecord): Promise<StopState | null> {
  const { run, stepRun, skill } = work;
  stepRun.startedAt = new Date().toISOString();
  const result = await callSkill(work, inputs);
  if (needsInput(result)) {
    stepRun.error = result.error ?? null;
    clearFinalApprovalForStep(run, stepRun);
    return stopForInput(stepRun, messageOf(result, skill), requestOf(result));
  }
  if (result.ok !== true) return failedStepState(stepRun, messageOf(result, skill), result);
  noteSensitiveFields(stepRun, result);
  return complete(work, outputOf(result), messageOf(result, skill));
}

async function executeForEachStep(work: StepWork, items: unknown): Promise<StopState | null> {
  const { run, step, stepRun, skill } = work;
  const fail = (why: string) => failedStepState(stepRun, `Step ${step.id} ${why}.`);
  if (!Array.isArray(items)) return fail('expected an array for forEach');
  if (items.length > MAX_FOREACH_ITEMS) return fail(`exceeds the ${MAX_FOREACH_ITEMS}-item forEach limit`);

  const redact = createRedactor(run.stepRuns.filter((other) => other !== stepRun));
  const hashes = items.map((item) => externalOperationKey(redact(item)));
  const done = stepRun.iterations.filter(({ status }) => status === 'completed');
  if (done.some(({ index, itemHash }) => itemHash && itemHash !== hashes[index])) {
    return fail(
      'cannot go on, because its list has changed since its first items ran. Start the automation again',
    );
  }

  const outputs = () =>
    items.map((_, at) => stepRun.iterations.find(({ index }) => index === at)?.output ?? null);
  for (const [index, item] of items.entries()) {
    if (done.some((iteration) => iteration.index === index)) continue;
    const stop = await executeItem(work, { item, index }, hashes[index]);
    if (stop) return stop;
    stepRun.output = run.output[step.id] = outputs();
    await work.save();
  }
  return complete(
    work,
    outputs(),
    `${skill.name} completed for ${items.length} item${items.length === 1 ? '' : 's'}.`,
  );
}

async function executeItem(work: StepWork, context: Required<ItemContext>, itemHash: string | undefined) {
  const { run, step, stepRun, skill } = work;
  const { index } = context;
  const input = resolveStepInputs(step, skill, run, context);
  const iteration: WorkflowStepIteration = {
    index,
    itemHash,
    status: 'running',
    input,
    output: null,
    message: null,
  };
  stepRun.iterations = [...stepRun.iterations.filter((earlier) => earlier.index !== index), iteration];

  const missingFields = missingSchemaFields(skill.inputSchema, input);
  let result: SkillExecutionResult = { ok: false, needsUserInput: true, missingFields };
  if (missingFields.length > 0) {
    stepRun.input = input;
    iteration.message = needsFields(missingFields);
  } else {
    Object.assign(iteration, { error: null, startedAt: new Date().toISOString(), completedAt: null });
    result = await callSkill(work, input, index);
    iteration.message = messageOf(result, skill);
  }

  const { message } = iteration;
  if (needsInput(result)) {
    Object.assign(iteration, { status: 'needs_input', error: result.error });
    return stopForInput(stepRun, message, { ...requestOf(result), itemIndex: index });
  }
  iteration.completedAt = new Date().toISOString();
  if (result.ok !== true) {
    Object.assign(iteration, { status: 'failed', error: result.error || message });
    return failedStepState(stepRun, message, result);
  }
  noteSensitiveFields(stepRun, result);
  Object.assign(iteration, { status: 'completed', output: outputOf(result) });
  return null;
}

/**
 * Runs the skill of a step. That is on the disk as running before, so that a crash never leads to a second
 * write.
 */
async function callSkill(
  work: StepWork,
  inputs: JsonRecord,
  itemIndex?: number,
): Promise<SkillExecutionResult> {
  const { run, step, stepRun, skill, executeSkill } = work;
  const writes = requiresApproval(step.risk);
  const stage = itemIndex === undefined ? 'workflow_step' : 'workflow_iteration';
  const attempts = stepRun.attempts + 1;
  throwIfRequestCancelled();
  Object.assign(stepRun, {
    status: 'running',
    effect: writes ? 'write' : 'read',
    attempts,
    input: inputs,
    error: null,
  });
  await work.save();

  throwIfRequestCancelled();
  executionProgress(stage);
  const execution = writes ? currentExecution() : undefined;
  if (execution) execution.mutationAttempted = true;
  const identity = itemIndex === undefined ? [step.id, attempts] : [step.id, itemIndex, attempts];
  const result = await withExecutionIdentity(identity, async () => {
    const given = await executeSkill({ skill, inputs, run, step });
    if (!given) throw new Error(`No executor is registered for ${skill.id}.`);
    return given;
  }).catch((error) =>
    failureResult(writes && !isOutcomeUnknown(error) ? unknownExecutionOutcome(error) : error),
  );

  // A late result must not overwrite a run that was stopped meanwhile.
  throwIfRequestCancelled();
  executionProgress(`${stage}_completed`);
  if (execution && result.ok) execution.mutationAttempted = false;
  return result;
}

function complete({ run, stepRun }: StepWork, output: unknown, message: string): null {
  Object.assign(stepRun, { status: 'completed', output, message, completedAt: new Date().toISOString() });
  run.output[stepRun.id] = output;
  return null;
}

export function stopForInput(stepRun: WorkflowStepRun, message: string, pending: PendingInput): StopState {
  Object.assign(stepRun, { status: 'needs_input', message });
  return { status: 'needs_input', message, pending: { ...pending, stepId: stepRun.id }, failure: null };
}

function noteSensitiveFields(
  stepRun: WorkflowStepRun,
  { sensitiveOutputFields = [] }: SkillExecutionResult,
): void {
  stepRun.sensitiveOutputFields = [
    ...new Set([...stepRun.sensitiveOutputFields, ...sensitiveOutputFields.map(textOf)]),
  ];
}

function requestOf(result: SkillExecutionResult): PendingInput {
  const { reason, missingFields = [], integration = null, requiredPermissions, loginService } = result;
  const permissions = listOf(requiredPermissions).map(textOf);
  return {
    type: reason || 'skill_input',
    fields: missingFields.map(textOf),
    integration,
    ...(permissions.length > 0 && {
      googleAccess: { service: textOf(loginService) || 'Google', permissions },
    }),
  };
}

function messageOf(result: SkillExecutionResult, { name }: SkillManifest): string {
  if (result.message) return result.message;
  if (needsInput(result)) return 'This step needs input before it can continue.';
  return result.ok === true ? `${name} completed.` : result.error || `${name} failed.`;
}

const outputOf = ({ output, data }: SkillExecutionResult) => output ?? data ?? {};
const needsFields = (fields: readonly string[]) => `This step needs: ${fields.join(', ')}.`;
