import { membersOf } from '../checks.ts';

/** Whether a task was begun to show something in it, or about a page, and nothing was asked in it yet. */
export function isOnlyBegun(result: unknown): boolean {
  const { reason, initialMessageRole, needsUserInput } = membersOf(membersOf(result).execution);
  const isNewChat = initialMessageRole === 'assistant' && needsUserInput === true;
  return reason === 'workflow_recording_required' || isNewChat;
}
