import { isRecord } from '#shared/checks.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';

/**
 * What the user changed of a job search while a turn ran wins over what the turn began with. It is taken only once: whatever is said
 * or changed afterwards is newer.
 */
export function takeChangedPreferences(
  session: TaskExecutionCollaborators['taskSessionState'],
  taskId: string,
  result: TaskResult,
): TaskResult {
  const { pendingJobSearchPreferenceUpdates: pending } = session.snapshot();
  if (pending?.taskId !== taskId) return result;
  session.patch({ pendingJobSearchPreferenceUpdates: null });
  const state = result.execution?.jobSearchState;
  if (!isRecord(state)) return result;
  const inputs = { ...(isRecord(state.inputs) && state.inputs), ...pending.updates };
  return { ...result, execution: { ...result.execution, jobSearchState: { ...state, inputs } } };
}
