import { isUserStoppedResult } from '../tasks/stopped-result.ts';
import type { TaskExecution } from '../turns/execution.ts';
import type { ReportedTodoStatus } from './todos.ts';

/** How a turn ended that worked on a to-do. */
export interface TodoOutcome {
  readonly ok?: boolean;
  readonly status?: string | number;
  readonly assistantMessage?: string;
  readonly error?: string;
  readonly execution?: Partial<Pick<TaskExecution, 'reason' | 'todoId'>> | null;
}

/** What to report of the to-do afterwards. */
export function reportAfter(result: TodoOutcome): { status: ReportedTodoStatus; error?: string | undefined } {
  const status = statusAfter(result);
  return { status, ...(status === 'failed' && { error: result.assistantMessage || result.error }) };
}

function statusAfter(result: TodoOutcome): ReportedTodoStatus {
  if (isUserStoppedResult(result) || result.execution?.reason === 'proposal_refused') return 'pending';
  const { ok, status } = result;
  if (status === 'needs_input') return 'needs_input';
  if (status === 'working') return 'running';
  return ok === false || status === 'blocked' || status === 'failed' ? 'failed' : 'done';
}
