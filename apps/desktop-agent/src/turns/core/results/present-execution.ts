import { type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { sanitizeNextActions } from '#shared/tasks/next-actions.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { HostedAI } from '../../../hosted/ai/hosted-ai.ts';
import { actionDefinition } from '../../../planner/action-catalog.ts';
import { plannedAction } from '../../../planner/planned-action.ts';
import { waitsForUser } from './pending-task.ts';

/** Says in a sentence what a finished action found or did, and what may come next. */
export async function presentExecution(
  ai: Pick<HostedAI, 'summarizeCompletedExecution' | 'suggestNextActions'>,
  execution: TaskExecution,
  { message, planned }: { readonly message: string; readonly planned: JsonRecord },
): Promise<TaskExecution> {
  const action = plannedAction(planned);
  const speaksForItself =
    !execution.ok ||
    waitsForUser(execution) ||
    execution.verified === true ||
    Boolean(execution.presentation ?? actionDefinition(action)?.presentation);
  if (speaksForItself) return execution;

  const goal = textOf(membersOf(planned.goal).outcome);
  const [summary, suggested] = await Promise.all([
    // Without these the result is as good as it was.
    ai
      .summarizeCompletedExecution({ message, execution, fallback: execution.message, goal, action })
      .catch(() => ''),
    execution.nextActions ?? ai.suggestNextActions({ command: message, execution }).catch(() => null),
  ]);
  if (Array.isArray(suggested)) return { ...execution, message: summary || execution.message };
  const nextActions = sanitizeNextActions(membersOf(membersOf(suggested).data).nextActions);
  return {
    ...execution,
    message: summary || execution.message,
    ...(nextActions.length > 0 && { nextActions, nextActionsSource: 'openai' }),
  };
}
