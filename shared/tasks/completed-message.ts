import { membersOf, type Unread } from '../checks.ts';
import type { TaskExecution } from '../turns/execution.ts';

/** The executor's own words for a finished task, or the empty text unless the outcome was verified. */
export function completedExecutionMessage(execution: unknown): string {
  const { ok, message, verified, verification, evidence, ...state } = membersOf(
    execution as Unread<TaskExecution>,
  );
  const waits = state.needsUserInput || state.needsLogin;
  if (ok !== true || waits || typeof message !== 'string') return '';
  const verdicts = [verified, membersOf(verification).verified, membersOf(evidence).verified];
  return verdicts.includes(true) && !verdicts.includes(false) ? message.trim() : '';
}
