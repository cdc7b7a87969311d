// The to-do that mirrors a run, and is the way back to it.
import { redactSensitiveWorkflowOutputs } from '#shared/workflows/redaction.ts';
import type { WorkflowRun } from '#shared/workflows/run.ts';
import type { Home } from '../../home/contract.ts';

export interface TodoServices {
  readonly areas: { readonly home: Pick<Home, 'updateTodo'> };
}

const TODO_STATUS = {
  pending: 'running',
  running: 'running',
  needs_input: 'needs_input',
  needs_approval: 'needs_input',
  completed: 'done',
  failed: 'failed',
} as const;

/** Brings the to-do of a run up to date. Null for a run without one, and for one whose to-do is gone. */
export async function syncTodoWithWorkflowRun({ areas }: TodoServices, live: WorkflowRun) {
  const { id, todoId, workflowId, status, completedAt, message, failure } =
    redactSensitiveWorkflowOutputs(live);
  if (!todoId) return null;
  // Whoever says no has nothing to attend to.
  const isRefused = failure?.reason === 'approval_refused';
  const patch = {
    status: isRefused ? ('pending' as const) : TODO_STATUS[status],
    workflowId,
    workflowRunId: id,
    completedAt: status === 'completed' ? completedAt : null,
    error: status === 'failed' && !isRefused ? message : null,
  };
  return areas.home.updateTodo(todoId, patch).catch(() => null);
}
