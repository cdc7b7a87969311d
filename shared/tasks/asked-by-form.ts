import { membersOf, type Unread } from '../checks.ts';
import { actionFrom } from '../turns/action-names.ts';
import type { TaskExecution } from '../turns/execution.ts';

/**
 * Whether a task asks by a form in its conversation. That asks in words of its own, and is answered below them: the
 * result has nothing to add.
 */
export function isAskedByForm(execution: unknown, messages: readonly { readonly role: string }[]): boolean {
  return (
    actionFrom(membersOf(execution as Unread<TaskExecution>).action) === 'workflow_input' &&
    messages.some(({ role }) => role === 'assistant')
  );
}
