import { membersOf } from '../checks.ts';
import { actionFrom } from '../turns/action-names.ts';

/** A form asks in words of its own, and is answered below them: its result has nothing to add to that conversation. */
export function isAskedByForm(execution: unknown, messages: readonly { readonly role: string }[]): boolean {
  return (
    actionFrom(membersOf(execution).action) === 'workflow_input' &&
    messages.some(({ role }) => role === 'assistant')
  );
}
