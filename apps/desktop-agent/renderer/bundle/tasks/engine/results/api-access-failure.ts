import { membersOf, textOf } from '#shared/checks.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';

const ACCESS_REFUSED = /\bstatus\s+40[13]\b/i;

const MESSAGE = `**Connection needs attention**

The provider rejected access for this request, so I stopped before making any changes.

**Next step:** reconnect the provider with the required access, then reply here to retry the original task.`;

/** What to do when a provider refused access; the empty text for every other result. */
export function dynamicApiAccessFailureMessage({ execution, assistantMessage }: TaskResult): string {
  const { action, reason, detail } = execution ?? {};
  const isApiFailure = action === 'dynamic_api_code' && reason === 'dynamic_api_execution_failed';
  const error = textOf(membersOf(detail).error || assistantMessage);
  return isApiFailure && ACCESS_REFUSED.test(error) ? MESSAGE : '';
}
