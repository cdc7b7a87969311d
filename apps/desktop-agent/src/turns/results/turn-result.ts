import { isOneOf, listOf, textOf } from '#shared/checks.ts';
import type { PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type { AgentTurnResult, PlanStep } from '#shared/turns/result.ts';
import { actionDefinition } from '../../planner/action-catalog.ts';
import { plannedAction } from '../../planner/planned-action.ts';
import { waitsForUser } from './waiting-task.ts';

export interface FinishedTurn {
  readonly execution: TaskExecution;
  readonly planned: PlannedTurn;
  readonly startedAt: string;
  readonly pendingTask: PendingTask | null;
}

/** What became of a turn, for the user and for the next one. */
export function turnResult({ execution, planned, startedAt, pendingTask }: FinishedTurn): AgentTurnResult {
  const { ok, action, message, reason } = execution;
  const waits = waitsForUser(execution);
  const status = waits ? 'needs_input' : ok ? 'completed' : 'blocked';
  const isAnswer = action === 'direct_answer' && execution.presentation === 'conversation';
  const missingFields = listOf(execution.missingFields).map(textOf);
  return {
    ok: ok || waits,
    mode: isAnswer ? 'chat' : 'agent_turn',
    status,
    assistantMessage: message,
    startedAt,
    finishedAt: new Date().toISOString(),
    pendingTask,
    planSteps: isAnswer ? [] : planSteps(planned, status),
    ...(missingFields.length > 0 && { missingFields }),
    ...(reason && { reason }),
    details: { source: textOf(execution.source) || 'agent_turn', data: planned },
    execution,
  };
}

const STEP_STATUS = { completed: 'done', needs_input: 'pending', blocked: 'blocked' } as const;

function planSteps(planned: PlannedTurn, status: keyof typeof STEP_STATUS): PlanStep[] {
  const steps = planned.plan_steps ?? [];
  const named = steps.length > 0 ? steps : [ownStep(planned)];
  return named.map(({ title, detail, status: planned }) => ({
    title: textOf(title),
    detail: textOf(detail),
    status: isOneOf(planned, ['done', 'blocked'] as const) ? planned : STEP_STATUS[status],
  }));
}

function ownStep(planned: PlannedTurn): NonNullable<PlannedTurn['plan_steps']>[number] {
  const action = plannedAction(planned);
  const { outcome } = planned.goal ?? {};
  return { title: actionDefinition(action)?.title ?? 'Carry out the request', detail: outcome };
}
