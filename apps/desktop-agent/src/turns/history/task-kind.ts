import { isOneOf, membersOf, type Unread } from '#shared/checks.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { actionDefinition } from '../../planner/action-catalog.ts';

/**
 * `teaching`: an earlier version asked the user to show how it is done. `typed`: an action of the agent's own did it,
 * or is at it.
 */
export type TaskKind = 'teaching' | 'typed' | null;

export function taskKind({ result }: TaskHistoryEntry): TaskKind {
  const { status, pendingTask, execution } = membersOf(result as unknown as Unread<AgentTurnResult>);
  const { action: pending } = membersOf(pendingTask);
  const { action: done, reason } = membersOf(execution);
  if (actionFrom(pending) === 'user_steps') {
    return status === 'needs_input' && reason === 'workflow_recording_required' ? 'teaching' : null;
  }
  const action = actionFrom(pending || done);
  const isTyped = !isOneOf(action, ['sandboxed_browser_steps', 'unsupported']) && actionDefinition(action);
  return isTyped ? 'typed' : null;
}
