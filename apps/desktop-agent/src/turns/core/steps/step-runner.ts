import { isSameMessage } from '#shared/ai/told-words.ts';
import { textOf } from '#shared/checks.ts';
import { referencedTaskPlanStepIds } from '#shared/tasks/task-plan-references.ts';
import type { SaidMessage } from '#shared/turns/history.ts';
import { type PlannedTurn, parsePlannedTask } from '#shared/turns/plan.ts';
import { wordsForOthers } from '../../../planner/text-for-others.ts';
import type { BrowserRuntime } from '../../../runtime/browser-runtimes.ts';
import type { AnswerQuestion } from '../../answers/answer-question.ts';
import { taskEvidenceContext } from '../../answers/task-evidence-context.ts';
import { type CarryOutAction, executionOf } from '../../executors/carry-out-action.ts';
import type { AgentTurnOptions } from '../types.ts';
import type { RunStep } from './run-task-plan.ts';
import type { TaskPlanProgress } from './task-plan-progress.ts';

export interface StepRunnerOptions {
  readonly answerQuestion: AnswerQuestion;
  readonly carryOutAction: CarryOutAction;
  readonly browserRuntime: BrowserRuntime | null;
  readonly turn: Partial<AgentTurnOptions>;
  readonly progress: TaskPlanProgress;
}

/** What the person has said of a longer task, from the first words to the last. */
export const allSaid = ({ originalCommand, saidSince = [] }: TaskPlanProgress): string =>
  [originalCommand, ...saidSince].filter(Boolean).join('\n\n');

/**
 * Adds to the conversation what the person has said of the task, where that is missing: the text to translate may stand
 * nowhere else.
 */
function withAllSaid(
  conversation: readonly SaidMessage[] = [],
  { originalCommand, saidSince = [] }: TaskPlanProgress,
): readonly SaidMessage[] {
  const isThere = (words: string) =>
    conversation.some(({ role, text }) => role === 'user' && isSameMessage(text.trim(), words.trim()));
  const missing = [originalCommand, ...saidSince].filter((words) => words && !isThere(words));
  return [...conversation, ...missing.map((text) => ({ role: 'user', text }) as const)];
}

/** Runs a step of a longer task like a task of its own, with what the steps before it found out. */
export function createStepRunner(options: StepRunnerOptions): RunStep {
  const { answerQuestion, carryOutAction, browserRuntime, turn, progress } = options;
  const { taskPlan, completedOutputs = {} } = progress;

  return async ({ id, capability, input, verification, approvalRequired, dependsOn }, dependencies) => {
    const message = textOf(input.command || input.description) || taskPlan.goal;
    if (capability === 'direct_answer') {
      const { requires_current_data: isOfToday } = input;
      const isInformed = Object.keys({ ...dependencies, ...completedOutputs }).length > 0;
      const hasRead = taskPlan.steps.some((one) => dependsOn.includes(one.id) && !one.approvalRequired);
      const evidence = { goal: taskPlan.goal, dependencies, priorEvidence: completedOutputs };
      return answerQuestion({
        message,
        planned: {
          requires_current_data: isOfToday === true,
          plan_steps: taskPlan.steps.map((one) => ({ title: one.capability })),
        },
        hasDependentSteps: taskPlan.steps.some(({ dependsOn }) => dependsOn.includes(id)),
        ...(isInformed && { taskEvidence: taskEvidenceContext(evidence), buildsOnReading: hasRead }),
        // Only proposals and steps of automations: what else waited, the steps before this one may have done by now.
        turn: {
          ...turn,
          conversationMessages: withAllSaid(turn.conversationMessages, progress),
          waiting: (turn.waiting ?? []).filter((one) => one.isProposed || one.inRun),
        },
      });
    }
    const task = { ...parsePlannedTask(input), ...wordsForOthers(capability, input), action: capability };
    // Another step may need this one only to be done. Here its text becomes part of that step's input.
    const isTakenOver = taskPlan.steps.some((one) => referencedTaskPlanStepIds(one.input).includes(id));
    const goal = {
      service: task.service ?? null,
      effect: approvalRequired ? 'state_change' : 'read',
      outcome: task.description || verification,
      ...(isTakenOver && { hasDependentSteps: true }),
    };
    const planned: PlannedTurn = { status: 'ready', action: capability, task, goal };
    // Only the person's own words may tell when a meeting is to be and with whom. After a retry the last ones are a part.
    const said = capability === 'send_calendar_invite' && allSaid(progress);
    return executionOf(
      await carryOutAction({
        planned,
        message,
        browserRuntime,
        turn: said ? { ...turn, message: said } : turn,
      }),
    );
  };
}
