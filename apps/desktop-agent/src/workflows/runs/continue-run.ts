// One stretch of a run: from its start or a resume to its end, or to whatever it next has to wait for.
import { textOf } from '#shared/checks.ts';
import { requiresApproval } from '#shared/risk-levels.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type {
  ApprovalPreparation,
  WorkflowRun,
  WorkflowStep,
  WorkflowStepRun,
} from '#shared/workflows/contract.ts';
import { runDependencySteps, type StepMode } from '../../execution/dependency-steps.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { executionProgress } from '../../execution/scope.ts';
import type { SkillExecutionResult, SkillsForWorkflows } from '../../skills/contract.ts';
import { boundStepIds, missingSchemaFields, resolveStepInputs, stepIsActive } from './bindings.ts';
import { workflowApprovalInputsHash } from './calendar-approval.ts';
import {
  type ExecuteSkill,
  executeStep,
  type SenderOf,
  type StepCall,
  stopForInput,
} from './execute-step.ts';
import {
  approvalRequest,
  asksStepByStep,
  clearFinalApprovalForStep,
  failedStepState,
  needsInput,
  type StopState,
  stepRunOf,
  withdrawApproval,
} from './run-record.ts';
import { isKnownWhole, stepReview } from './step-review.ts';

/** Lets a step pass, unless it needs input. */
export type PreflightResult = SkillExecutionResult & { readonly approvalPreparation?: ApprovalPreparation };

/** How the engine's caller checks and runs a skill. */
export interface SkillCalls {
  readonly executeSkill: ExecuteSkill;
  readonly preflightSkill: (call: StepCall) => Promise<PreflightResult>;
  readonly senderOf: SenderOf;
  /** Whether the person has written something since they approved that nobody has heard yet. */
  readonly areWordsWaiting?: () => boolean;
}

export interface Continuation extends SkillCalls {
  readonly run: WorkflowRun;
  readonly skills: Pick<SkillsForWorkflows, 'loadSkillRegistry' | 'independentAISkill'>;
  readonly save: () => Promise<unknown>;
}

type Registry = ReadonlyMap<string, SkillManifest>;

/** Works on the run as far as it gets, and tells how it then stands. */
export async function continueRun(continuation: Continuation): Promise<Partial<WorkflowRun>> {
  const { run, skills } = continuation;
  throwIfRequestCancelled();
  const fields = missingSchemaFields(run.workflow.inputs, run.inputs);
  if (fields.length > 0) {
    const message = `This workflow needs: ${fields.join(', ')}.`;
    return { status: 'needs_input', message, pending: { type: 'workflow_inputs', fields } };
  }

  const registry: Registry = new Map(
    (await skills.loadSkillRegistry()).skills.map((skill) => [skill.id, skill]),
  );
  // A step whose skill is missing gets no risk yet: a guess would stay when the skill is installed.
  run.workflow.steps = run.workflow.steps.map((step) => ({
    ...step,
    risk: step.risk ?? registry.get(step.skillId)?.risk,
  }));
  for (const stepRun of run.stepRuns)
    Object.assign(stepRun, { name: stepRun.name || (registry.get(stepRun.skillId)?.name ?? null) });
  const active = skipInactiveSteps(run);

  for (const step of active) {
    const stop = await preflight(continuation, step, registry.get(step.skillId));
    if (stop) return stop;
  }
  // The others ask when it is their turn, with what they will send.
  const shown = active.filter(
    (step) =>
      requiresApproval(step.risk) && !run.approvedStepIds.includes(step.id) && isKnownWhole(run, step),
  );
  if (!asksStepByStep(run) && shown.length > 0) return askUpFront(continuation, shown, registry);

  Object.assign(run, { status: 'running', pending: null, message: `Running ${run.workflowName}.` });
  await continuation.save();
  const stop = await runSteps(continuation, registry);
  return stop ? withOtherWrites(run, stop) : completedState(run);
}

/**
 * How a run has stopped, with what its other steps have written. A step that failed speaks only for itself, as in
 * "Nothing was sent.". Nothing goes on after an unconfirmed one.
 */
export function withOtherWrites({ stepRuns, workflow }: WorkflowRun, stop: StopState): StopState {
  if (stop.status !== 'failed') return stop;
  const nameOf = ({ name, skillId }: WorkflowStepRun) => name || skillId;
  // Two invitations have one name.
  const named = (steps: readonly WorkflowStepRun[]) =>
    steps
      .map((step) => {
        const isAlone = stepRuns.every((other) => other === step || nameOf(other) !== nameOf(step));
        return `“${nameOf(step)}”${isAlone ? '' : ` (step ${stepRuns.indexOf(step) + 1})`}`;
      })
      .join(' and ');
  const isWrite = ({ id }: WorkflowStepRun) =>
    requiresApproval(workflow.steps.find((step) => step.id === id)?.risk);
  const writes = (wanted: WorkflowStepRun['status']) =>
    stepRuns.filter((stepRun) => stepRun.status === wanted && isWrite(stepRun));
  const isUnknown = stop.failure?.outcomeUnknown === true;
  const done = writes('completed');
  const failed = writes('failed').filter(({ message }) => message === stop.message);
  const left = isUnknown ? writes('pending') : [];
  const isOneOfSeveral = done.length + left.length > 0 && failed.length > 0;
  // What the failure says of itself, such as "Nothing was sent.", would follow what was done.
  const isDoneLast = done.length > 0 && isOneOfSeveral && !isUnknown;
  const parts = [
    done.length > 0 && !isDoneLast && `Done: ${named(done)}.`,
    isOneOfSeveral && (isUnknown ? `Uncertain: ${named(failed)}.` : `${named(failed)} could not be done:`),
    stop.message,
    isDoneLast && `Done before: ${named(done)}.`,
    left.length > 0 && `Not done: ${named(left)}. Ask for it by itself if you still want it.`,
  ];
  return { ...stop, message: parts.filter(Boolean).join(' ') };
}

function skipInactiveSteps(run: WorkflowRun): WorkflowStep[] {
  const active = run.workflow.steps.filter(
    (step) => stepIsActive(step, run) && stepRunOf(run, step.id).status !== 'skipped',
  );
  for (const stepRun of run.stepRuns) {
    if (stepRun.status !== 'pending' || active.some(({ id }) => id === stepRun.id)) continue;
    const completedAt = new Date().toISOString();
    Object.assign(stepRun, { status: 'skipped', message: 'Not selected for this run.', completedAt });
  }
  return active;
}

/** Checks a step before it runs. One that has something new to show for it needs a new approval. */
async function preflight(
  { run, preflightSkill }: Continuation,
  step: WorkflowStep,
  skill: SkillManifest | undefined,
): Promise<StopState | null> {
  throwIfRequestCancelled();
  executionProgress('workflow_preflight');
  const stepRun = stepRunOf(run, step.id);
  if (stepRun.status === 'completed') return null;
  if (!skill) return notInstalled(run, step);

  const inputs = resolveStepInputs(step, skill, run);
  const isAsShown = stepRun.approvalPreparation?.inputsHash === workflowApprovalInputsHash(inputs);
  if (isAsShown && run.approvedStepIds.includes(step.id)) return null;
  // The approval was of what is no longer to be sent.
  if (stepRun.approvalPreparation) clearFinalApprovalForStep(run, stepRun);

  const result = await preflightSkill({ skill, inputs, run, step });
  if (needsInput(result)) {
    clearFinalApprovalForStep(run, stepRun);
    return stopForInput(stepRun, result.message || `${skill.name} needs setup before it can continue.`, {
      type: result.reason || 'integration_setup_required',
      fields: result.missingFields?.map(textOf) ?? [],
      // Null says that no connection is missing, only details.
      integration: result.integration === undefined ? skill.provider || null : result.integration,
    });
  }
  if (!result.approvalPreparation) return null;
  stepRun.approvalPreparation = result.approvalPreparation;
  withdrawApproval(run, step.id);
  return null;
}

async function askUpFront(
  { run, senderOf }: Continuation,
  unapproved: readonly WorkflowStep[],
  registry: Registry,
  note: string | null = null,
): Promise<StopState> {
  for (const { id, skillId } of unapproved) {
    const skill = registry.get(skillId);
    if (skill) stepRunOf(run, id).sender = await senderOf(skill);
  }
  const steps = unapproved.map(({ id, skillId, name }) => ({
    id,
    skillId,
    name: name || registry.get(skillId)?.name || skillId,
    skillName: registry.get(skillId)?.name,
  }));
  const review = unapproved.flatMap((step) => {
    const skill = registry.get(step.skillId);
    return skill ? stepReview(run, step, skill) : [];
  });
  const actions = `${steps.length} external action${steps.length === 1 ? '' : 's'}`;
  return {
    status: 'needs_approval',
    message: run.workflow.confirmation?.message || `Approve ${actions} before this workflow continues.`,
    pending: approvalRequest(run, { steps, review }, note),
    failure: null,
  };
}

const WRITTEN_SINCE = 'You have written something since you approved this, so it is asked about again.';

async function runSteps(continuation: Continuation, registry: Registry): Promise<StopState | null> {
  const { run, skills, save } = continuation;
  const { steps } = run.workflow;
  const stops = new Map<string, StopState>();
  const chosenStop = () => gravestStop(steps.flatMap(({ id }) => stops.get(id) ?? []));
  const completed = new Set(
    run.stepRuns.filter(({ status }) => status === 'completed' || status === 'skipped').map(({ id }) => id),
  );

  function mode({ forEach, risk, skillId }: WorkflowStep): StepMode {
    if (forEach || requiresApproval(risk)) return 'exclusive';
    const skill = registry.get(skillId);
    return skill && skills.independentAISkill(skill) ? 'parallel' : 'serial';
  }

  /**
   * Asks for the rest of the approved writes again once the person has written something: it may be about them, and their
   * card hears it.
   */
  async function askAgain(step: WorkflowStep): Promise<StopState | null> {
    const isApproved = ({ id, risk }: WorkflowStep) =>
      requiresApproval(risk) && run.approvedStepIds.includes(id) && !completed.has(id);
    if (!isApproved(step) || !continuation.areWordsWaiting?.()) return null;
    const rest = steps.filter(isApproved);
    for (const { id } of rest) withdrawApproval(run, id);
    const shown = rest.filter((one) => isKnownWhole(run, one));
    // One that waits for an earlier result asks by itself.
    return shown.includes(step) ? askUpFront(continuation, shown, registry, WRITTEN_SINCE) : null;
  }

  async function execute(step: WorkflowStep): Promise<StopState | null> {
    const skill = registry.get(step.skillId);
    const stepRun = stepRunOf(run, step.id);
    const stop = skill
      ? ((await askAgain(step)) ?? (await executeStep({ ...continuation, step, stepRun, skill })))
      : notInstalled(run, step);
    // Steps that are under way still finish, and may stop for a graver reason.
    if (stop) stops.set(step.id, stop);
    Object.assign(run, chosenStop());
    await save();
    return stop;
  }

  const dependencies = workflowDependencies(steps, mode);
  const outcome = await runDependencySteps({
    steps,
    completed,
    mode,
    execute,
    dependencies: ({ id }) => dependencies.get(id) ?? [],
    checkCancelled: () => throwIfRequestCancelled(),
    canDispatch: () => stops.size === 0,
  });
  const stuck = outcome && 'deadlocked' in outcome && run.stepRuns.find(({ id }) => !completed.has(id));
  return stuck ? failedStepState(stuck, 'Workflow step dependencies could not be resolved.') : chosenStop();
}

/**
 * Which steps each one waits for. An exclusive step stands between all others, serial ones keep their order,
 * and each waits for what it binds to.
 */
function workflowDependencies(steps: readonly WorkflowStep[], mode: (step: WorkflowStep) => StepMode) {
  return new Map(
    steps.map((step, place) => {
      const waitsFor = (earlier: WorkflowStep) =>
        [mode(step), mode(earlier)].includes('exclusive') ||
        (mode(step) === 'serial' && mode(earlier) === 'serial');
      const before = steps.slice(0, place).filter(waitsFor);
      return [step.id, [...boundStepIds(step), ...before.map(({ id }) => id)]];
    }),
  );
}

function gravestStop(stops: readonly StopState[]): StopState | null {
  return (
    stops.find(({ failure }) => failure?.outcomeUnknown) ??
    stops.find(({ status }) => status === 'failed') ??
    stops.find(({ status }) => status === 'needs_approval') ??
    stops[0] ??
    null
  );
}

export function completedState({ stepRuns, workflowName }: WorkflowRun): Partial<WorkflowRun> {
  const messages = stepRuns.flatMap(({ status, message }) => (status === 'completed' && message) || []);
  const message = messages.join('\n\n') || `${workflowName} completed.`;
  return { status: 'completed', completedAt: new Date().toISOString(), pending: null, message };
}

function notInstalled(run: WorkflowRun, { id, skillId }: WorkflowStep): StopState {
  return failedStepState(stepRunOf(run, id), `Skill ${skillId} is not installed.`);
}
