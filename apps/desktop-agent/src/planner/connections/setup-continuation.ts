import { isOneOf, isRecord, type JsonRecord, matches, membersOf } from '#shared/checks.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import type { ConnectionSelection } from '#shared/turns/request.ts';
import { planWithWaitingStep, retainedTask, waitingStep } from '../website/retained-task.ts';

/** Goes on with the task that waited for a connection. That there is one now approves nothing. */
export function connectionSetupContinuationPlan(
  pending: PendingTask | null,
  selection: ConnectionSelection | null,
): JsonRecord | null {
  const retained = retainedTask(pending);
  const task = retained && connectedTask(retained, selection);
  if (!pending || !task) return null;
  const plan = { status: 'ready', relationship: 'continue_pending' };
  if (pending.action !== 'task_plan')
    return { ...plan, action: task.action, task, goal: goalOf(task, pending) };
  if (!waitingStep(pending)) return null;

  const taskPlan = planWithWaitingStep(pending, ({ source: _, ...input }) => ({
    capability: task.action,
    input: { ...input, ...task },
  }));
  const pendingStep = { ...membersOf(pending.pendingStep), task };
  return { ...plan, action: 'task_plan', task_plan: taskPlan, task: { ...pending, taskPlan, pendingStep } };
}

function connectedTask(retained: JsonRecord, selection: ConnectionSelection | null): JsonRecord | null {
  const action = retained.connectedProvider === true ? 'sandboxed_browser_steps' : retained.action;
  const task = { ...retained, action, approvedStateChange: false };
  return action === 'publish_wordpress_document' ? publishingTask(task, selection) : task;
}

/** The site to publish on is either one that the provider hosts, or a connection of the user's own. */
function publishingTask(task: JsonRecord, selection: ConnectionSelection | null): JsonRecord | null {
  const { hosting, connectionId, status } = membersOf(selection);
  const chosen = isOneOf(status, ['draft', 'publish']) ? { ...task, status } : task;
  if (hosting !== 'wordpress_com') {
    return matches(connectionId, /^[0-9a-f-]{36}$/) ? { ...chosen, connectionId } : null;
  }
  const { url_or_query: _, ...hosted } = chosen as JsonRecord;
  return {
    ...hosted,
    action: 'sandboxed_browser_steps',
    service: 'wordpress',
    connectionMode: 'provider',
    providerRouteChoice: null,
  };
}

function goalOf({ providerGoal, enforcedRisk, service }: JsonRecord, pending: PendingTask): unknown {
  if (isRecord(providerGoal)) return providerGoal;
  if (isRecord(pending.goal)) return pending.goal;
  return { effect: enforcedRisk === 'read_only' ? 'read' : 'state_change', service: service ?? null };
}
