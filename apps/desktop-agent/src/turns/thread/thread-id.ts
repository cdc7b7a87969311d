import { textOf } from '#shared/checks.ts';
import { isThreadId } from '#shared/turns/thread-id.ts';
import { invalidRequest } from '../../runtime/request-errors.ts';

/** The id as it is kept, of a thread, a task or a turn. */
export function validateThreadId(value: unknown, refusal = 'A valid thread id is required.'): string {
  const id = textOf(value).trim();
  if (!isThreadId(id)) throw invalidRequest(refusal);
  return id;
}
