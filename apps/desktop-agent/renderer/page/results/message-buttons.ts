import { listOf } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { MessageAction } from '../../contracts/tasks/conversation/conversation.ts';

const MOST_SUGGESTIONS = 2;

/** What an answer offers to do next: what its result suggests, then what it was given. */
export function messageButtons(
  execution: Partial<TaskExecution>,
  given: readonly MessageAction[],
  isBlocked: boolean,
): MessageAction[] {
  // A failure suggests nothing new, but may be tried again.
  if (isBlocked)
    return given.filter(({ suggestion, command, primary }) => !suggestion && (!command || primary));
  const labels = new Set(given.map(({ label }) => normalized(label)));
  const suggestions = listOf(execution.followUpSuggestions)
    .filter((text): text is string => typeof text === 'string' && text.trim() !== '')
    .slice(0, MOST_SUGGESTIONS)
    .filter((text) => !labels.has(normalized(text)))
    .map((text) => ({ label: text.trim(), command: text.trim(), suggestion: true }));
  return withoutRepeats([...suggestions, ...given]);
}

function withoutRepeats(actions: readonly MessageAction[]): MessageAction[] {
  const seen = new Set(['\0\0']);
  return actions.filter(({ action = '', command = '', label = '' }) => {
    const key = [action, command, label].join('\0');
    if (seen.has(key)) return false;
    seen.add(key);
    return true;
  });
}

function normalized(label: unknown): string {
  return String(label ?? '')
    .trim()
    .toLowerCase();
}
