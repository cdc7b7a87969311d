import { isAbsolute } from 'node:path';
import { isOneOf, matches } from '#shared/checks.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import type { PlannedGoal, PlannedTask, PlannedTurn } from '#shared/turns/plan.ts';
import type { ConnectionSelection } from '#shared/turns/request.ts';
import { continuationPlan, retainedTask } from '../retained-task.ts';

/** Goes on with the task that waited until the user chose the folder to work in. */
export function nativeSetupContinuationPlan(
  pending: PendingTask | null,
  folder: string | null,
): PlannedTurn | null {
  const retained = retainedTask(pending);
  const isFolder = folder !== null && isAbsolute(folder) && folder.length <= 4096;
  if (!pending || !isFolder || retained?.action !== 'run_codex_task') return null;
  const goal = { effect: retained.enforcedRisk === 'read_only' ? 'read' : 'state_change' };
  return continuationPlan(pending, { ...retained, cwd: folder, approvedStateChange: false }, goal);
}

/** Goes on with the task that waited for a connection. That there is one now approves nothing. */
export function connectionSetupContinuationPlan(
  pending: PendingTask | null,
  selection: ConnectionSelection | null,
): PlannedTurn | null {
  const retained = retainedTask(pending);
  const task = retained && connectedTask(retained, selection);
  return pending && task && continuationPlan(pending, task, goalOf(task, pending));
}

function connectedTask(retained: PlannedTask, selection: ConnectionSelection | null): PlannedTask | null {
  const action = retained.connectedProvider === true ? 'sandboxed_browser_steps' : retained.action;
  const task = { ...retained, action, approvedStateChange: false };
  if (action === 'publish_wordpress_document') return publishingTask(task, selection);
  if (!selection?.connectionId) return task;
  // What was connected may go by another name than the service that the goal was for.
  const providerGoal = task.providerGoal && { ...task.providerGoal, service: null };
  return { ...task, service: selection.connectionId, providerGoal };
}

/**
 * The task with the site to publish on. That is either one that the provider hosts, or a connection of the
 * user's own.
 */
function publishingTask(task: PlannedTask, selection: ConnectionSelection | null): PlannedTask | null {
  const { hosting, connectionId, status } = selection ?? {};
  const chosen = isOneOf(status, ['draft', 'publish']) ? { ...task, status } : task;
  if (hosting !== 'wordpress_com') {
    return matches(connectionId, /^[0-9a-f-]{36}$/) ? { ...chosen, connectionId } : null;
  }
  const { url_or_query: _, ...hosted } = chosen;
  return {
    ...hosted,
    action: 'sandboxed_browser_steps',
    service: 'wordpress',
    connectionMode: 'provider',
    providerRouteChoice: null,
  };
}

function goalOf({ providerGoal, enforcedRisk, service }: PlannedTask, pending: PendingTask): PlannedGoal {
  if (providerGoal) return providerGoal;
  if (pending.goal) return pending.goal;
  return { effect: enforcedRisk === 'read_only' ? 'read' : 'state_change', service: service ?? null };
}
