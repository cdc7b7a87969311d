/*
 * Turns a finished plan into the outcome of the turn. kindOf sorts the plan into one of five
 * kinds, and the WORK entry for that kind carries it out. Questions, refusals and the ready text
 * of a chat come straight from the plan and use no tool. Other answers go to answerQuestion, a
 * single action to carryOutAction, and a plan with steps to runTaskPlan, whose step runner gets
 * both tools.
 */
import { isOneOf, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { TaskPlan } from '#shared/tasks/task-plan.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import { plannedAction } from '../../planner/planned-action.ts';
import { wordsSince } from '../../planner/retained-task.ts';
import type { BrowserRuntime } from '../../runtime/browser-runtimes.ts';
import type { AnswerQuestion } from '../answers/answer-question.ts';
import type { CarryOutAction, Outcome } from '../executors/carry-out-action.ts';
import type { TurnPlan } from './planning/plan-turn.ts';
import { runTaskPlan } from './steps/run-task-plan.ts';
import { createStepRunner } from './steps/step-runner.ts';
import { taskPlanProgress } from './steps/task-plan-progress.ts';
import type { AgentTurnOptions } from './types.ts';

export interface PlanAtHand extends TurnPlan {
  readonly browserRuntime: BrowserRuntime | null;
  readonly turn: AgentTurnOptions;
}

export interface PlanTools {
  readonly answerQuestion: AnswerQuestion;
  readonly carryOutAction: CarryOutAction;
}

type Work = (planned: PlanAtHand, tools: PlanTools) => Promise<Outcome>;

/** Does what was planned: asks, declines, answers or acts. */
export async function followPlan(planned: PlanAtHand, tools: PlanTools): Promise<Outcome> {
  return WORK[kindOf(planned.planned)](planned, tools);
}

/**
 * The satisfies clause checks each entry but keeps the exact keys, so kindOf can return only a
 * kind that has an entry here.
 */
const WORK = {
  question: async ({ planned }) => ({ execution: askUser(planned) }),
  refusal: async ({ planned }) => ({ execution: decline(planned) }),

  async answer({ planned, reply, conversation, turn }, { answerQuestion }) {
    // On a launch, its instruction is the question to answer, in place of the message.
    const message = turn.launchContext?.instruction ?? turn.message;
    // Text that is blank after trimming counts as none, so such a chat still goes to
    // answerQuestion.
    const text =
      planned.status === 'chat' && textOf(planned.inline_answer || planned.assistant_message).trim();
    if (text) return { execution: spoken(text) };
    return { execution: await answerQuestion({ message, planned, reply, conversation, turn }) };
  },

  async steps(planned, tools) {
    const { browserRuntime, turn } = planned;
    // The step runner and runTaskPlan get the same progress object, so both work from one record
    // of outputs.
    const progress = progressOf(planned);
    const runStep = createStepRunner({ ...tools, browserRuntime, turn, progress });
    return { execution: await runTaskPlan(progress, runStep) };
  },

  action: ({ planned, browserRuntime, turn }, { carryOutAction }) =>
    carryOutAction({ planned, message: turn.message, browserRuntime, turn }),
} satisfies Readonly<Record<string, Work>>;

/**
 * The order decides: a plan with steps that still needs input asks first and runs nothing, while a
 * chat with steps runs them instead of answering.
 */
function kindOf(planned: PlannedTurn): keyof typeof WORK {
  if (planned.status === 'needs_input') return 'question';
  if (planned.status === 'unsupported') return 'refusal';
  if (listOf(planned.task_plan?.steps).length > 0) return 'steps';
  const isAnswer = planned.status === 'chat' || isOneOf(plannedAction(planned), ['direct_answer', 'chat']);
  return isAnswer ? 'answer' : 'action';
}

function askUser(planned: PlannedTurn): TaskExecution {
  return {
    ok: false,
    action: plannedAction(planned),
    reason: 'clarification_required',
    needsUserInput: true,
    message: textOf(planned.assistant_message) || 'I need to know more before I can start.',
    missingFields: planned.missing_fields ?? [],
    presentation: 'conversation',
  };
}

function decline(planned: PlannedTurn): TaskExecution {
  return {
    ok: false,
    action: 'unsupported',
    reason: 'unsupported',
    retryable: false,
    message: textOf(planned.assistant_message) || 'I can’t do this.',
    presentation: 'conversation',
  };
}

function spoken(message: string): TaskExecution {
  return { ok: true, action: 'direct_answer', message, presentation: 'conversation' };
}

/** A plan that was kept knows what is done already. A new one for the same task may refer to it. */
function progressOf({ planned, turn }: PlanAtHand) {
  const taskPlan = planned.task_plan as TaskPlan;
  const kept = taskPlanProgress(planned.task);
  // Without continue_pending the waiting task is left out, so its words and outputs don't leak
  // into an unrelated plan.
  const earlier = planned.relationship === 'continue_pending' ? turn.pendingTask : null;
  const saidSince = earlier ? wordsSince(earlier, turn.message) : [];
  const said = saidSince.length > 0 && { saidSince };
  // Compared by identity: an equal copy of the kept plan counts as new and starts with empty
  // outputs.
  if (kept?.taskPlan === taskPlan) return { ...kept, taskPlan, ...said };
  // Earlier results become completedOutputs, where the later outputs win: completed {a: 1} and
  // outputs {a: 2, b: 3} give {a: 2, b: 3}.
  return {
    taskPlan,
    ...said,
    outputs: {},
    completedOutputs: { ...membersOf(earlier?.completedOutputs), ...membersOf(earlier?.outputs) },
    originalCommand: earlier ? textOf(earlier.originalCommand) : turn.message,
  };
}
