// A run that waits for the person, as a turn of its conversation knows it.
import { isDeepStrictEqual } from 'node:util';

import {
  type JsonRecord,
  listOf,
  membersOf,
  textOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import { errorCode } from '#shared/coded-error.ts';
import type { PreparedPost, WrittenSource } from '#shared/publishing/contract.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import { isReadByOthers } from '#shared/turns/action-definitions.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import type { PlannedTurn, TaskInputs } from '#shared/turns/plan.ts';
import {
  isPendingApproval,
  type WorkflowRun,
  type WorkflowStep,
  type WorkflowStepRun,
} from '#shared/workflows/contract.ts';
import { plannedAction } from '../../planner/planned-action.ts';
import { plannedTextForOthers, textForOthers } from '../../planner/text-for-others.ts';
import { prepareProviderSource } from '../../providers/contract.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { PRESS } from '../../turns/approvals/approval-challenge.ts';
import { changedSource } from '../../turns/conversation/pending-task.ts';
import { contentInShort } from '../../turns/conversation/shown-proposals.ts';
import { resolveStepInputs } from '../runs/bindings.ts';
import { preparedPost } from '../runs/prepared-post.ts';
import {
  LEFT_OUT,
  NO_LONGER_WAITS,
  type ResumeOptions,
  type RunEngine,
  type StepCorrection,
} from '../runs/run-engine.ts';
import { approvedAhead } from '../runs/run-record.ts';
import { syncTodoWithWorkflowRun, type TodoServices } from '../runs/run-todo.ts';
import { createSkillCalls, type SkillCallTools } from '../runs/skill-calls.ts';
import { stepReview } from '../runs/step-review.ts';
import type { RefusedStep, WaitingRun } from '../saved-workflows.ts';
import { runResult } from './composed-turns.ts';

type Services = SkillCallTools & TodoServices & Pick<RuntimeServices, 'agentsAndSkills' | 'areas'>;

const UNCHANGED = 'Your message has changed nothing in what is to be approved.';
const isEmpty = (inputs: JsonRecord) => Object.keys(inputs).length === 0;

interface OpenStep {
  readonly id: string;
  readonly name: string;
  readonly skill: SkillManifest;
  readonly inputs: JsonRecord;
}

/** Of these runs, those that wait for what a message can tell. */
export async function findWaitingRuns(
  engine: RunEngine,
  services: Services,
  runIds: readonly string[],
): Promise<readonly WaitingRun[]> {
  const found = await Promise.all(
    runIds.map(async (runId) => {
      const run = await engine.getWorkflowRun(runId).catch(() => null);
      const ids = run ? openStepIds(run) : [];
      return run && ids.length > 0 ? waitingRun(engine, services, run, ids) : null;
    }),
  );
  return found.filter((run) => run !== null);
}

export async function findRefusedSteps(
  engine: Pick<RunEngine, 'getWorkflowRun'>,
  { agentsAndSkills }: Pick<Services, 'agentsAndSkills'>,
  runIds: readonly string[],
): Promise<RefusedStep[]> {
  const runs = await Promise.all(runIds.map((runId) => engine.getWorkflowRun(runId).catch(() => null)));
  const isRefused = ({ status, message }: WorkflowStepRun) =>
    status === 'skipped' && message === LEFT_OUT.refused;
  if (!runs.some((run) => run?.stepRuns.some(isRefused))) return [];
  const { skills } = await agentsAndSkills.loadSkillRegistry();
  return runs.flatMap((run) =>
    (run?.stepRuns.filter(isRefused) ?? []).flatMap(({ id, skillId, name }) => {
      const step = run?.workflow.steps.find((one) => one.id === id);
      const skill = skills.find((one) => one.id === skillId);
      if (!run || !step || !skill) return [];
      const about = contentInShort({ fields: stepReview(run, step, skill) });
      return [{ runId: run.id, name: name || skill.name, about }];
    }),
  );
}

const tokenOf = (pending: WorkflowRun['pending']) => (isPendingApproval(pending) ? pending.token : undefined);

/** What a card says of the steps that it asks about. */
const shownBy = (pending: WorkflowRun['pending']) =>
  isPendingApproval(pending) && pending.review
    ? { ids: pending.steps.map(({ id }) => id), text: pending.confirmation?.message, review: pending.review }
    : undefined;

/**
 * The steps that are still open. What the person is asked about comes first, and then what they approved
 * before that.
 */
function openStepIds(run: WorkflowRun): readonly string[] {
  const { pending, status } = run;
  const isWaiting = status === (isPendingApproval(pending) ? 'needs_approval' : 'needs_input');
  const asked = isPendingApproval(pending) ? pending.steps.map(({ id }) => id) : (pending?.stepId ?? []);
  const ids = isWaiting ? [asked].flat() : [];
  return ids.length > 0 ? [...ids, ...approvedAhead(run).map(({ id }) => id)] : [];
}

async function waitingRun(
  engine: RunEngine,
  services: Services,
  run: WorkflowRun,
  openIds: readonly string[],
): Promise<WaitingRun | null> {
  const { id: runId, pending, workflowName: name } = run;
  const steps = await openSteps(run, openIds, services);
  if (steps.length === 0) return null;
  /**
   * The approval that the message decides. One that refuses one step and corrects another decides twice: what
   * it has left is asked anew in between.
   */
  let approvalToken = tokenOf(pending);

  async function resume(how: Partial<ResumeOptions>): Promise<WorkflowRun> {
    const resumed = await engine.resumeWorkflowRun(runId, {
      ...createSkillCalls(services),
      ...how,
      approvalToken,
    });
    approvalToken = tokenOf(resumed.pending);
    await syncTodoWithWorkflowRun(services, resumed);
    return resumed;
  }

  return {
    name,
    steps: steps.map((step) => ({ id: step.id, name: step.name, task: taskOf(step) })),
    hasMoreAfter: (stepIds) =>
      run.stepRuns.some(
        ({ id, status }) =>
          ![...stepIds, ...openIds].includes(id) && status !== 'completed' && status !== 'skipped',
      ),
    async goOn(planned, { message, stepIds }) {
      const turn = { message, startedAt: new Date().toISOString() };
      const isAhead = (id: string) => approvedAhead(run).some((one) => one.id === id);
      const meant = steps.filter(({ id }) => (stepIds ? stepIds.includes(id) : !isAhead(id)));
      const corrections = correctionsIn(planned, meant);
      if (!corrections) return null;
      const question = planned.status === 'needs_input' && textOf(planned.assistant_message);
      if (question) return runResult({ ...run, message: question }, turn, question);
      if (planned.status !== 'ready') return null;
      const asked = approvalToken === tokenOf(pending) ? shownBy(pending) : undefined;
      try {
        const whole = await Promise.all(corrections.map((one) => withCorrectedPost(run, one, services)));
        const resumed = await resume({ corrections: whole });
        // Whoever sees the same card again must hear that their words are not in it.
        const message =
          asked && isDeepStrictEqual(shownBy(resumed.pending), asked)
            ? [UNCHANGED, resumed.message, PRESS].filter(Boolean).join(' ')
            : resumed.message;
        return runResult({ ...resumed, message }, turn, name);
      } catch (error) {
        if (errorCode(error) === NO_LONGER_WAITS) return null;
        throw error;
      }
    },
    async giveUp(why, stepIds) {
      try {
        const given = await resume({ [why]: true, stepIds });
        const isLeftOut = ({ id, status }: WorkflowStepRun) => stepIds.includes(id) && status === 'skipped';
        return given.failure?.reason === 'approval_refused' || given.stepRuns.some(isLeftOut);
      } catch (error) {
        if (errorCode(error) === NO_LONGER_WAITS) return false;
        throw error;
      }
    },
  };
}

/** What the plan changes of the steps. Null unless each of its own steps stands for one of them. */
function correctionsIn(planned: PlannedTurn, steps: readonly OpenStep[]): StepCorrection[] | null {
  const several = listOf(planned.task_plan?.steps).map(membersOf);
  const plans = several.map(({ capability: action, input }): PlannedTurn => {
    const task = { ...membersOf(input), action: actionFrom(action) };
    return { ...planned, action: task.action, task, task_plan: null };
  });
  const corrections: StepCorrection[] = [];
  for (const plan of plans.length > 0 ? plans : [planned]) {
    const open = steps.filter(({ id }) => corrections.every(({ stepId }) => stepId !== id));
    const step = meantStep(open, plan);
    // What another step is yet to give has no place in the run.
    if (!step || JSON.stringify(plan.task ?? {}).includes('"$steps.')) return null;
    corrections.push({ stepId: step.id, inputs: inputsOf(plan, step) });
  }
  return corrections;
}

/** A step that publishes is given no text, only the draft that holds it: another text is another draft. */
async function withCorrectedPost(
  run: WorkflowRun,
  correction: StepCorrection,
  { areas }: Pick<Services, 'areas'>,
): Promise<StepCorrection> {
  const { stepId, inputs } = correction;
  const step = run.workflow.steps.find(({ id }) => id === stepId);
  const found = step && preparedPost(run, step);
  if (!found || isEmpty(inputs)) return correction;
  const { source, ...others }: TaskInputs = inputs;
  const { post, preparedBy } = found;
  const before = textOfPost(post);
  const changed = source ? changedSource(before, source) : before;
  if (changed === before) return { stepId, inputs: others, preparedBy };
  const saved = await prepareProviderSource(areas.publishing.content, changed);
  const { id: documentId, revision } = membersOf(membersOf(saved as Unread<WrittenSource>).document);
  return { stepId, inputs: { ...others, documentId, revision }, preparedBy };
}

const textOfPost = ({ title, body, format }: UnreadMembers<PreparedPost>) => ({ title, body, format });

async function openSteps(
  run: WorkflowRun,
  ids: readonly string[],
  { agentsAndSkills }: Services,
): Promise<OpenStep[]> {
  const { skills } = await agentsAndSkills.loadSkillRegistry();
  const open = (step: WorkflowStep): OpenStep[] => {
    const skill = skills.find(({ id }) => id === step.skillId);
    // The items of a list have no place in one task.
    if (!skill || step.forEach) return [];
    const { post } = preparedPost(run, step) ?? {};
    const text: TaskInputs = post ? { source: textOfPost(post) } : {};
    const inputs = { ...resolveStepInputs(step, skill, run), ...text };
    return [{ id: step.id, name: step.name || skill.name, skill, inputs }];
  };
  return ids.flatMap((id) => run.workflow.steps.filter((step) => step.id === id)).flatMap(open);
}

/**
 * The step that a plan means. Of several that do the same, it is the one with which the plan has most in
 * common.
 */
function meantStep(steps: readonly OpenStep[], planned: PlannedTurn): OpenStep | undefined {
  const told: JsonRecord = planned.task ?? {};
  const common = ({ inputs }: OpenStep) =>
    Object.keys(inputs).filter((name) => String(inputs[name]) === String(told[name])).length;
  return steps
    .filter(({ skill }) => skill.action === plannedAction(planned))
    .toSorted((one, other) => common(other) - common(one))[0];
}

function taskOf({ skill: { action }, inputs }: OpenStep): PendingTask {
  const texts: Pick<TaskInputs, 'content'> = isReadByOthers(action) ? { content: textForOthers(inputs) } : {};
  return { ...inputs, ...texts, action };
}

/** What the plan changes of the step: only what the step can be told, so that all of it is shown for approval. */
function inputsOf(planned: PlannedTurn, { skill, inputs }: OpenStep): JsonRecord {
  const names = new Set([...Object.keys(membersOf(skill.inputSchema?.properties)), ...Object.keys(inputs)]);
  if (skill.action === 'send_calendar_invite') names.add('addGoogleMeet' satisfies keyof TaskInputs);
  const forOthers: TaskInputs = { description: plannedTextForOthers(planned) || undefined };
  const told: JsonRecord = { ...planned.task, ...(isReadByOthers(skill.action) && forOthers) };
  return Object.fromEntries(
    [...names].flatMap((name) => {
      const value = told[name];
      const isNew = value != null && value !== '' && JSON.stringify(value) !== JSON.stringify(inputs[name]);
      return isNew ? [[name, value]] : [];
    }),
  );
}
