import { isFilledText, membersOf, type Unread } from '../checks.ts';
import { brokenOff } from '../text/growing-markdown.ts';
import type { TaskExecution } from '../turns/execution.ts';
import type { AgentTurnResult } from '../turns/result.ts';

/** A stop is told by this reason alone, never by the wording of a message. */
const STOPPED_BY_USER = 'request_cancelled';

/** What stands in the conversation after a stop: the answer as far as it was written stays. */
export function stoppedAnswer(written = ''): string {
  const stopped = 'Response stopped at your request.';
  const seen = brokenOff(written);
  return seen ? `${seen}\n\n_${stopped}_` : stopped;
}

/** The result of a task that the user stopped. */
export function createStoppedTaskResult({
  execution = null,
  message,
}: {
  execution?: Partial<TaskExecution> | null;
  message: string;
}): AgentTurnResult & { execution: TaskExecution } {
  if (!isFilledText(message)) throw new TypeError('A stopped task result requires a display message.');
  return {
    ok: true,
    status: 'completed',
    assistantMessage: message,
    execution: {
      ...membersOf<unknown>(execution),
      ok: true,
      state: 'stopped',
      reason: STOPPED_BY_USER,
      message,
    },
  };
}

export function isUserStoppedResult(result: unknown): boolean {
  return membersOf(membersOf(result as Unread<AgentTurnResult>).execution).reason === STOPPED_BY_USER;
}

/** What the runtime answers to the window that asked when the turn was stopped from another one. */
export function isStoppedElsewhere(answer: unknown): boolean {
  return membersOf(answer as Unread<AgentTurnResult>).reason === STOPPED_BY_USER;
}
