// The to-do that mirrors a run, and is the way back to it.
import { redactSensitiveWorkflowOutputs } from '#shared/workflows/redaction.ts';
import type { WorkflowRun } from '#shared/workflows/run.ts';
import type { Home } from '../../home/contract.ts';

export interface TodoServices {
  readonly areas: { readonly home: Pick<Home, 'updateTodo' | 'deleteTodo'> };
}

const TODO_STATUS = {
  pending: 'running',
  running: 'running',
  needs_input: 'needs_input',
  needs_approval: 'needs_input',
  completed: 'done',
  failed: 'failed',
} as const;

/** Brings the to-do of a run up to date. Null for a run without one, and once that is gone. */
export async function syncTodoWithWorkflowRun({ areas }: TodoServices, live: WorkflowRun) {
  const { id, todoId, workflowId, status, completedAt, message, failure } =
    redactSensitiveWorkflowOutputs(live);
  if (!todoId) return null;
  // It was added for this run alone, and whoever says no has nothing left to do.
  if (failure?.reason === 'approval_refused') {
    await areas.home.deleteTodo(todoId).catch(() => null);
    return null;
  }
  const patch = {
    status: TODO_STATUS[status],
    workflowId,
    workflowRunId: id,
    completedAt: status === 'completed' ? completedAt : null,
    error: status === 'failed' ? message : null,
  };
  return areas.home.updateTodo(todoId, patch).catch(() => null);
}
