import { membersOf, type Unread } from '../checks.ts';
import { actionFrom } from '../turns/action-names.ts';
import type { TaskExecution } from '../turns/execution.ts';

/** A form asks in words of its own, and is answered below them: its result has nothing to add to that conversation. */
export function isAskedByForm(execution: unknown, messages: readonly { readonly role: string }[]): boolean {
  return (
    actionFrom(membersOf(execution as Unread<TaskExecution>).action) === 'workflow_input' &&
    messages.some(({ role }) => role === 'assistant')
  );
}
