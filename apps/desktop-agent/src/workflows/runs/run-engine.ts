import { type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import { requiresApproval } from '#shared/risk-levels.ts';
import {
  isPendingApproval,
  type PendingApproval,
  type WorkflowDefinition,
  type WorkflowRun,
  type WorkflowStepRun,
} from '#shared/workflows/contract.ts';
import { pendingIntegration } from '#shared/workflows/run.ts';
import { runExternalOperation } from '../../execution/external-operation.ts';
import { unknownExecutionOutcome } from '../../execution/failure.ts';
import { createKeyedLock } from '../../execution/keyed-lock.ts';
import {
  getRequestCancellationSignal,
  linkCancellation,
  withRequestCancellation,
} from '../../execution/request-cancellation.ts';
import { withExecutionWatchdog } from '../../execution/watchdog.ts';
import { withAgentAIContext } from '../../hosted/ai/scope/agent-context.ts';
import { type TaskBilling, workflowBillingOptions } from '../../hosted/credits/task-billing.ts';
import { applySchemaDefaults, boundStepIds, stepIsActive } from './bindings.ts';
import {
  type Continuation,
  completedState,
  continueRun,
  type SkillCalls,
  withOtherWrites,
} from './continue-run.ts';
import { preparedPost } from './prepared-post.ts';
import {
  approvedAhead,
  createRun,
  failedStepState,
  failureResult,
  type StopState,
  stepRunOf,
  withdrawApproval,
  workflowApprovalHash,
} from './run-record.ts';
import { createRunStore } from './run-store.ts';

export interface RunEngineTools {
  readonly rootDir: string;
  readonly billing: Pick<TaskBilling, 'billTask'>;
  readonly skills: () => Continuation['skills'];
}

export interface StartOptions extends SkillCalls {
  readonly todoId?: string | null;
  /** The run is stored, and nothing of it has been done. */
  readonly onCreated?: (run: WorkflowRun) => Promise<unknown>;
}

export interface ResumeOptions extends SkillCalls {
  /** Laid over those that the run has. */
  readonly inputs?: JsonRecord;
  readonly approved?: boolean;
  readonly approvalToken?: string;
  /** The user has said no to what the token stands for: the run ends there. */
  readonly refused?: boolean;
  /** The same, as something newer is to be approved in its place. */
  readonly replaced?: boolean;
  /** Only these of the steps that the token stands for: the run leaves them out, and asks anew for the others. */
  readonly stepIds?: readonly string[];
  /** What the person wants of the steps that wait now: the answer to a question, or corrections. */
  readonly corrections?: readonly StepCorrection[];
  /** Failed steps run again. */
  readonly retry?: boolean;
  /** The workflow as it is saved now. */
  readonly workflowDefinition?: WorkflowDefinition | null;
}

/** The code for a step that was decided meanwhile, perhaps in another window. */
export const NO_LONGER_WAITS = 'WORKFLOW_STEP_DECIDED';

export interface StepCorrection {
  readonly stepId: string;
  readonly inputs: JsonRecord;
  /** The step that has prepared what this one sends. It does so again, with the same changes. */
  readonly preparedBy?: string;
}

export type RunEngine = ReturnType<typeof createRunEngine>;

/** Starts and resumes runs of composed workflows. Every stop is a stored state, from which a run can go on. */
export function createRunEngine({ rootDir, billing, skills }: RunEngineTools) {
  const store = createRunStore(rootDir);
  const { listWorkflowRuns, loadWorkflowRun, saveWorkflowRun } = store;
  const workflowLocks = createKeyedLock();
  const underWay = new Map<string, AbortController>();
  const settle = (run: WorkflowRun, state: Partial<WorkflowRun>) =>
    saveWorkflowRun(Object.assign(run, state));

  async function startWorkflowRun(
    workflow: WorkflowDefinition,
    inputs: JsonRecord,
    options: StartOptions,
  ): Promise<WorkflowRun> {
    if (!workflow.id || !workflow.steps?.length) {
      throw new Error('A composed workflow with at least one skill step is required.');
    }
    const run = createRun(workflow, inputs, options.todoId ?? null);
    return workOn(run.id, async () => {
      await saveWorkflowRun(run);
      await options.onCreated?.(run);
      return continueWorkflowRun(run, options);
    });
  }

  const resumeWorkflowRun = (runId: string, options: ResumeOptions) =>
    workOn(runId, () => resumeLockedWorkflowRun(runId, options));

  async function workOn(runId: string, work: () => Promise<WorkflowRun>): Promise<WorkflowRun> {
    const release = await waitForRun(runId);
    const stopping = new AbortController();
    const unlink = linkCancellation(getRequestCancellationSignal(), stopping);
    underWay.set(runId, stopping);
    try {
      return await withRequestCancellation(stopping.signal, work);
    } finally {
      unlink();
      underWay.delete(runId);
      release();
    }
  }

  /** Stops a run. False when it doesn't go on. Whoever let it go on is told how it stands. */
  function stopWorkflowRun(runId: string): boolean {
    underWay.get(runId)?.abort(new Error('Stopped by user'));
    return underWay.has(runId);
  }

  /** Whether it is stored as going on while nobody works on it: the runtime ended in the middle of it. */
  const isInterrupted = ({ id, status }: WorkflowRun) =>
    (status === 'pending' || status === 'running') && !underWay.has(id);

  const mayHaveWritten = (run: WorkflowRun) => isInterrupted(run) && run.stepRuns.some(isInterruptedWrite);

  /**
   * A run as it stands. One that was interrupted in a write has ended with that: whoever reads only that it was
   * interrupted would have it written once more.
   */
  async function getWorkflowRun(runId: string): Promise<WorkflowRun | null> {
    const stored = await store.getWorkflowRun(runId);
    if (!stored || !mayHaveWritten(stored)) return stored;
    const release = await waitForRun(runId);
    try {
      const run = await loadWorkflowRun(runId);
      if (run && mayHaveWritten(run)) await failByError(run, unknownExecutionOutcome());
      return await store.getWorkflowRun(runId);
    } finally {
      release();
    }
  }

  /**
   * Waits for a run's turn. Its start and its resumes take turns, so that no step and no approval is used
   * twice.
   */
  async function waitForRun(runId: string): Promise<() => void> {
    let granted: Promise<() => void> | undefined;
    try {
      return await runExternalOperation({ stage: 'workflow_queue' }, (signal) => {
        granted = workflowLocks.acquire(runId, signal);
        return granted;
      });
    } catch (error) {
      granted?.then((release) => release()).catch(() => {});
      throw error;
    }
  }

  /** Keeps what the person is changing in a step, for as long as that waits. */
  async function keepDraft(runId: string, approvalToken: string, draft: JsonRecord): Promise<void> {
    const release = await waitForRun(runId);
    try {
      const run = await loadWorkflowRun(runId);
      const { pending } = run ?? {};
      if (run && isPendingApproval(pending) && pending.token === approvalToken)
        await settle(run, { pending: { ...pending, draft } });
    } finally {
      release();
    }
  }

  async function resumeLockedWorkflowRun(runId: string, options: ResumeOptions): Promise<WorkflowRun> {
    const { inputs, approved = false, retry } = options;
    const run = await loadWorkflowRun(runId);
    if (!run) throw new Error('Workflow run was not found.');
    // Whoever corrects a step that has been decided meanwhile must hear that, also when the run has ended.
    for (const correction of options.corrections ?? []) correctStep(run, correction, options.approvalToken);
    if (run.failure?.outcomeUnknown) return run;
    if (run.stepRuns.some(isInterruptedWrite)) return failByError(run, unknownExecutionOutcome());
    repairLegacyWorkflowSnapshot(run, options.workflowDefinition);

    const failed = run.stepRuns.filter(({ status }) => status === 'failed');
    if (run.status === 'completed' || (!retry && run.status === 'failed')) return run;
    if (options.refused && run.pending?.type === 'workflow_inputs')
      return settle(run, givenUp('Automation cancelled. Nothing was started.'));
    if (options.refused || options.replaced) {
      const left = leaveOutSteps(run, options);
      if (!left) return settle(run, giveUpSteps(run, options));
      // What the person was asked is still open.
      if (!waitingSteps(run, options.approvalToken).some(({ id }) => left.has(id))) return settle(run, {});
    }
    if (!retry && failed[0]) {
      const message = failed[0].message || 'This step failed. Retry explicitly to continue.';
      return settle(run, { ...failedStepState(failed[0], message), failure: run.failure });
    }

    // An approval ends with the work that it began: whoever goes on with the rest may have said no to it since.
    if (run.status !== 'needs_input' && run.status !== 'needs_approval') endApprovals(run);
    if (inputs) changeInputs(run, inputs);
    if (approved) takeApproval(run, options.approvalToken);
    for (const stepRun of failed) Object.assign(stepRun, { status: 'pending', error: null, message: null });
    const asking = run.stepRuns.find(({ status }) => status === 'needs_input');
    if (asking) asking.status = 'pending';
    // A blog that was connected anew is another destination, too.
    const isOther = run.pending?.type === 'publish_review_changed' || pendingIntegration(run) === 'wordpress';
    if (asking && isOther) reviewAgain(run, asking.id);
    await settle(run, { pending: null, failure: null });
    return continueWorkflowRun(run, options);
  }

  function continueWorkflowRun(run: WorkflowRun, calls: SkillCalls): Promise<WorkflowRun> {
    const { executeSkill, preflightSkill, senderOf, areWordsWaiting } = calls;
    let hasEnded = false;
    // After a stop or a stall the work may still be winding down, while the run is already being resumed.
    const save = async () => hasEnded || saveWorkflowRun(run);
    const work = () =>
      continueRun({ run, skills: skills(), executeSkill, preflightSkill, senderOf, areWordsWaiting, save });

    async function watched(): Promise<WorkflowRun> {
      try {
        const state = await withExecutionWatchdog({ id: run.id, rootDir }, () =>
          withAgentAIContext(run.agentId, work, { automationId: run.automationId }),
        );
        return await settle(run, state);
      } catch (error) {
        hasEnded = true;
        return failByError(run, error);
      }
    }
    return billing.billTask('saved_workflow', watched, workflowBillingOptions(run));
  }

  function failByError(run: WorkflowRun, error: unknown): Promise<WorkflowRun> {
    const write = run.stepRuns.find(isInterruptedWrite);
    const stepRun =
      write ??
      run.stepRuns.find(({ status }) => status === 'running') ??
      run.stepRuns.find(({ status }) => status !== 'completed' && status !== 'skipped');
    // Whatever ended the work came after the last step: all that was asked is done.
    if (!stepRun) return settle(run, completedState(run));
    const unknown = write && Object.assign(unknownExecutionOutcome(error), { said: whereToLook(write) });
    const result = failureResult(unknown ?? error);
    return settle(run, withOtherWrites(run, failedStepState(stepRun, result.message, result)));
  }

  return Object.freeze({
    getWorkflowRun,
    listWorkflowRuns,
    isInterrupted,
    startWorkflowRun,
    resumeWorkflowRun,
    keepDraft,
    stopWorkflowRun,
  });
}

/** Where to look whether a step was done. An invitation that may be out is looked for by its title. */
function whereToLook({ approvalPreparation }: WorkflowStepRun): string {
  const title = textOf(membersOf(approvalPreparation?.calendarApiPlan.draft).title);
  return title && `It was the invitation “${title}” in Google Calendar.`;
}

const isInterruptedWrite = ({ status, effect }: WorkflowStepRun) => status === 'running' && effect !== 'read';

/**
 * Changes the inputs of a run. What was approved with other ones, and has not run yet, is asked about again.
 */
function changeInputs(run: WorkflowRun, inputs: JsonRecord): void {
  const before = workflowApprovalHash(run);
  run.inputs = applySchemaDefaults(run.workflow.inputs, { ...run.inputs, ...inputs });
  if (workflowApprovalHash(run) !== before) run.approvedStepIds = [];
}

/** Withdraws the approvals of a run. What is done keeps its own, and needs no other. */
function endApprovals(run: WorkflowRun): void {
  run.approvedStepIds = run.approvedStepIds.filter((id) => stepRunOf(run, id).status === 'completed');
}

function askedApproval({ pending }: WorkflowRun, token: string | undefined): PendingApproval {
  if (isPendingApproval(pending) && pending.token === token) return pending;
  throw codedError(NO_LONGER_WAITS, 'Workflow approval is invalid or expired.');
}

/** The steps that wait for approval, or the one that has asked something. */
function waitingSteps(
  run: WorkflowRun,
  token: string | undefined,
): Pick<WorkflowStepRun, 'id' | 'skillId' | 'name'>[] {
  const { pending } = run;
  const asking = pending && 'stepId' in pending && !token ? pending.stepId : null;
  return asking ? [stepRunOf(run, asking)] : [...askedApproval(run, token).steps];
}

/** The same, with those that were approved before and have not begun: of them, too, the person may think better. */
function openSteps(run: WorkflowRun, token: string | undefined): ReturnType<typeof waitingSteps> {
  return [...waitingSteps(run, token), ...approvedAhead(run)];
}

/**
 * Changes the inputs of a step. What it has from those of the run changes there, for other steps may use it,
 * too.
 */
function correctStep(
  run: WorkflowRun,
  { stepId, inputs, preparedBy }: StepCorrection,
  token: string | undefined,
): void {
  if (!openSteps(run, token).some(({ id }) => id === stepId))
    throw codedError(NO_LONGER_WAITS, 'This step no longer waits.');
  const before = usedSteps(run);
  changeStep(run, stepId, inputs);
  if (!preparedBy) return;
  changeStep(run, preparedBy, inputs);
  prepareAgain(run, preparedBy);
  // The run ends by telling what its steps have said, and an earlier draft would read as if it had gone out.
  const now = usedSteps(run);
  for (const { id, risk } of run.workflow.steps)
    if (before.has(id) && !now.has(id) && !requiresApproval(risk)) stepRunOf(run, id).message = null;
}

const usedSteps = ({ workflow }: WorkflowRun) => new Set(workflow.steps.flatMap(boundStepIds));

/** Has a post reviewed again, as something has changed since it was approved. */
function reviewAgain(run: WorkflowRun, stepId: string): void {
  withdrawApproval(run, stepId);
  const step = run.workflow.steps.find(({ id }) => id === stepId);
  const { preparedBy } = (step && preparedPost(run, step)) ?? {};
  if (preparedBy) prepareAgain(run, preparedBy);
}

/**
 * Has a step run again that prepares something. It only reads. What it puts out is shown for approval then.
 */
function prepareAgain(run: WorkflowRun, stepId: string): void {
  Object.assign(stepRunOf(run, stepId), {
    status: 'pending',
    output: null,
    message: null,
    completedAt: null,
  });
  delete run.output[stepId];
}

/** An address, a day or a number. A text is of several words, and so are several guests. */
const isOneThing = (value: unknown) => typeof value !== 'object' && !/\s/.test(String(value));

/**
 * Changes what a step is told. A corrected address, or what the run lacked, is for all steps that use it; a text only for
 * this one: of two mails with the same text, one may be meant.
 */
function changeStep(run: WorkflowRun, stepId: string, inputs: JsonRecord): void {
  const own: JsonRecord = {};
  const shared: JsonRecord = {};
  const step = run.workflow.steps.find(({ id }) => id === stepId);
  for (const [name, value] of Object.entries(inputs)) {
    const [, bound] = /^\$inputs\.(\w+)$/.exec(textOf(step?.inputs?.[name])) ?? [];
    if (bound && (isOneThing(value) || !run.inputs[bound])) shared[bound] = value;
    else own[name] = value;
  }
  // Its name may tell what was to be done before, and to whom.
  run.workflow.steps = run.workflow.steps.map((one) =>
    one === step ? { ...one, name: '', inputs: { ...one.inputs, ...own } } : one,
  );
  Object.assign(stepRunOf(run, stepId), { name: null });
  withdrawApproval(run, stepId);
  changeInputs(run, shared);
}

export const LEFT_OUT = {
  refused: 'Not done: you said no.',
  replaced: 'Not done: something newer took its place.',
  dependent: 'Not done: it needed what another step was to give.',
};

/** Gives what is left out. Null when nothing else is open: then the run ends. */
function leaveOutSteps(
  run: WorkflowRun,
  { approvalToken, replaced, stepIds }: ResumeOptions,
): ReadonlySet<string> | null {
  const waiting = openSteps(run, approvalToken).map(({ id }) => id);
  const isKept = (id: string) => !stepIds?.includes(id);
  if (!stepIds || !waiting.some(isKept)) return null;
  const leaveOut = (id: string, message: string) =>
    Object.assign(stepRunOf(run, id), { status: 'skipped', message, completedAt: new Date().toISOString() });
  const left = new Set(waiting.filter((id) => !isKept(id)));
  for (const id of left) leaveOut(id, replaced ? LEFT_OUT.replaced : LEFT_OUT.refused);
  // Each can only use what stands before it.
  for (const step of run.workflow.steps) {
    if (left.has(step.id) || !boundStepIds(step).some((id) => left.has(id))) continue;
    left.add(step.id);
    leaveOut(step.id, LEFT_OUT.dependent);
  }
  return left;
}

/** What the run has changed so far, in the words of its steps, and of the items of one that stopped among them. */
function toldChanges({ stepRuns }: WorkflowRun): string[] {
  const told = ({ status, message }: Pick<WorkflowStepRun, 'status' | 'message'>) =>
    (status === 'completed' && message) || [];
  return stepRuns
    .filter(({ effect }) => effect === 'write')
    .flatMap((stepRun) =>
      stepRun.status === 'completed' ? told(stepRun) : stepRun.iterations.flatMap(told),
    );
}

/** Gives up steps that wait. Only an explicit retry asks for them again. */
function giveUpSteps(run: WorkflowRun, { approvalToken, replaced, stepIds }: ResumeOptions): StopState {
  const steps = (stepIds ? openSteps : waitingSteps)(run, approvalToken);
  const names = [...new Set(steps.map(({ name, skillId }) => `“${name || skillId}”`))].join(' and ');
  const why = replaced ? `Something newer took the place of ${names}` : `You called off ${names}`;
  const done = toldChanges(run);
  const message = [...done, `${why}, so nothing ${done.length > 0 ? 'more' : 'of that'} was done.`];
  const leftOut = replaced ? LEFT_OUT.replaced : LEFT_OUT.refused;
  for (const { id } of steps) failedStepState(stepRunOf(run, id), leftOut);
  return givenUp(message.join('\n\n'));
}

const givenUp = (message: string): StopState => ({
  status: 'failed',
  message,
  pending: null,
  failure: { reason: 'approval_refused', supportCode: null, status: null },
});

function takeApproval(run: WorkflowRun, token: string | undefined): void {
  const pending = askedApproval(run, token);
  if (pending.inputHash !== workflowApprovalHash(run)) {
    throw new Error('Workflow inputs changed. Review this action again before approving.');
  }
  run.approvedStepIds = [...new Set([...run.approvedStepIds, ...pending.steps.map(({ id }) => id)])];
}

/** Runs from before steps had conditions would act on every app, not only on those chosen. They get them now. */
function repairLegacyWorkflowSnapshot(
  run: WorkflowRun,
  definition: WorkflowDefinition | null | undefined,
): void {
  const { workflow } = run;
  if (!Array.isArray(run.inputs.apps) || !definition?.steps) return;
  const steps = workflow.steps.map((step) => {
    const when = definition.steps?.find(
      ({ id, skillId }) => id === step.id && skillId === step.skillId,
    )?.when;
    return when && !step.when ? { ...step, when: { ...when } } : step;
  });
  if (steps.every((step) => workflow.steps.includes(step))) return;

  workflow.steps = steps;
  workflow.confirmation ??= structuredClone(definition.confirmation ?? null);
  const kept = definition.confirmation?.final ? [] : steps.filter((step) => stepIsActive(step, run));
  run.approvedStepIds = run.approvedStepIds.filter((id) => kept.some((step) => step.id === id));
}
