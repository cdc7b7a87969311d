/*
 * Chooses the placeholder and the label of the field in which the user replies to a result. Both
 * are worked out from the result and the agent, and the placeholder also from the waits, which
 * come before the agent's question and the general wording.
 */
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { messagePlaceholder } from '../../../../page/turns/message-placeholder.ts';
import { isCompletedSuccess, type ResultAgent } from './result-agent.ts';
import type { ResultWaits } from './result-waits.ts';

/** What the field asks for while a task waits; what stands first counts. */
const PLACEHOLDERS: readonly (readonly [keyof ResultWaits, string])[] = [
  ['waitingForApproval', 'Reply here…'],
  ['providerConnectionNeedsAttention', 'Authorize access, then tell me when you’re done…'],
  ['hostedAccessNeedsAttention', 'Follow the recovery instructions above…'],
  ['executionFailureConversation', 'Reply to retry or take a different approach…'],
  ['waitingForLogin', 'Signed in? Reply to continue…'],
  ['waitingForWorkflowRecording', 'Describe what changed…'],
  ['waitingForResearchRetry', 'Ask about these results or retry the research…'],
  ['waitingForWebsite', 'Paste the website URL…'],
];

export function composerPlaceholder(
  result: TaskResult,
  waits: ResultWaits,
  agent: ResultAgent,
  isPrivate = false,
): string {
  // Checked before the waits, so a task still at work keeps the ordinary message placeholder.
  if (result.status === 'working') return messagePlaceholder(isPrivate);
  // The fallback to an empty array leaves the placeholder undefined when no wait is true.
  const [, placeholder] = PLACEHOLDERS.find(([wait]) => waits[wait]) ?? [];
  if (placeholder) return placeholder;
  // Reached only if no wait matched: an agent that needs approval gets 'Reply here…', not a
  // question with its name.
  if (agent.isWaiting) return `Tell ${agent.name} what to use…`;
  // A conversation invites a follow-up even if it did not end in success.
  const isConversation = result.execution?.presentation === 'conversation' || isCompletedSuccess(result);
  if (!isConversation) return 'Reply here…';
  return isPrivate ? 'Ask a private follow-up…' : 'Ask a follow-up…';
}

export function composerLabel({ status }: TaskResult, { isWaiting }: ResultAgent): string {
  if (isWaiting) return 'Continue the task';
  return status === 'completed' ? 'Refine result' : 'Continue typing';
}
