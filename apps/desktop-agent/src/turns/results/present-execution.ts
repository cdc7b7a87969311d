import { scheduleQuietly } from '#common/schedule.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import { sanitizeNextActions } from '#shared/tasks/next-actions.ts';
import type { NextAction, TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import {
  getRequestCancellationSignal,
  linkCancellation,
  withRequestCancellation,
} from '../../execution/request-cancellation.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';
import { followUpActionsFromSuggestions, normalizeFollowUpSuggestions } from '../../planner/follow-ups.ts';
import { plannedAction } from '../../planner/planned-action.ts';
import { waitsForUser } from './waiting-task.ts';

export interface PresentationTools {
  readonly ai: Pick<HostedAI, 'summarizeCompletedExecution' | 'suggestNextActions'>;
  readonly productPolicy: ProductPolicy;
}

/** How long an answer waits for suggestions. One that is there doesn't wait longer for what may come next. */
const SUGGESTIONS_MS = 4000;

/** Says in a sentence what a finished action found or did, and what may come next. */
export async function presentExecution(
  tools: PresentationTools,
  execution: TaskExecution,
  { message, planned }: { readonly message: string; readonly planned: PlannedTurn },
): Promise<TaskExecution> {
  const isAnswer = execution.presentation === 'conversation';
  // Of browsing time there are only sums until the question about it has been answered from them.
  const isFinished = isAnswer && execution.action !== 'get_browsing_time';
  if (!execution.ok || isFinished || waitsForUser(execution)) return execution;

  const action = plannedAction(planned);
  const goal = textOf(planned.goal?.outcome);
  // What is verified is told in its own words, and ends there.
  const isVerified = execution.verified === true || execution.verification?.verified === true;
  const offersMore = !execution.nextActions && !isVerified && !isAnswer;
  const suggesting = new AbortController();
  const unlink = linkCancellation(getRequestCancellationSignal(), suggesting);
  const suggested = withRequestCancellation(suggesting.signal, async () =>
    offersMore ? offeredActions(tools, execution, message) : [],
  ).catch(() => []);
  // Without either the result is as good as it was.
  const summary = await tools.ai
    .summarizeCompletedExecution({ message, execution, fallback: execution.message, goal, action })
    .catch(() => '');
  const keep = scheduleQuietly(() => suggesting.abort(), SUGGESTIONS_MS);
  const nextActions = await suggested;
  keep();
  unlink();
  return {
    ...execution,
    message: summary || execution.message,
    ...(nextActions.length > 0 && { nextActions, nextActionsSource: 'openai' }),
  };
}

/** The suggestions that came with the result, else those that the service has for it. */
async function offeredActions(
  { ai, productPolicy }: PresentationTools,
  execution: TaskExecution,
  command: string,
): Promise<NextAction[]> {
  const suggestions = normalizeFollowUpSuggestions({ suggestions: execution.followUpSuggestions });
  if (suggestions.length > 0) return followUpActionsFromSuggestions(productPolicy, suggestions);
  const { data } = await ai.suggestNextActions({ command, execution });
  return sanitizeNextActions(membersOf(data).nextActions);
}
