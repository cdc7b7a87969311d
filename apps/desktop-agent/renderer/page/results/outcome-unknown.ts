import { isOneOf } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';

const UNKNOWN_OUTCOMES = ['execution_outcome_unknown', 'approval_result_unavailable'] as const;

/** What may have happened already is never offered again. */
export function isOutcomeUnknown({ outcomeUnknown, reason }: Partial<TaskExecution>): boolean {
  return outcomeUnknown === true || isOneOf(reason, UNKNOWN_OUTCOMES);
}
