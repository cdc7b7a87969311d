import { membersOf, type Unread } from '#shared/checks.ts';
import type { EmailBatchField } from '#shared/turns/action-definitions.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { PlannedTask, TaskInputs } from '#shared/turns/plan.ts';
import { actionDefinition } from './action-catalog.ts';

/** What a task must still say before its action can run. */
export function missingRequiredActionFields(task: unknown): string[] {
  const members = membersOf(task);
  // A task that waits in a connected app needs no website.
  if (membersOf(task as Unread<PlannedTask>).connectedProvider === true) return [];
  if (actionFrom(members.action) === 'send_email_batch') return missingBatchFields(members);
  const required = actionDefinition(members.action)?.requiredFields ?? [];
  return required.filter((field) => {
    const value = members[field] || fallback(members, field);
    return isMissing(value) || (Array.isArray(value) && value.length === 0);
  });
}

/** What stands for a missing field. Music may be asked for in the words of a search. */
function fallback({ action, query }: TaskInputs, field: string): unknown {
  return actionFrom(action) === 'play_music' && field === 'music_query' ? query : undefined;
}

/** The fields that a batch of mails lacks: either the messages themselves, or what they are made from. */
function missingBatchFields(task: TaskInputs): EmailBatchField[] {
  if (Array.isArray(task.messages) && task.messages.length > 0) return [];
  if (Array.isArray(task.messages) && isMissing(task.url_or_query)) return ['messages'];
  const required: EmailBatchField[] = ['subject', 'body', 'url_or_query'];
  if (task.requiresEmailColumn) required.push('emailColumn');
  return required.filter((field) => isMissing(task[field]));
}

function isMissing(value: unknown): boolean {
  return value === undefined || value === null || (typeof value === 'string' && !value.trim());
}
