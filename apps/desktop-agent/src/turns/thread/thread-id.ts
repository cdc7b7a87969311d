import { textOf } from '#shared/checks.ts';
import { invalidRequest } from '../../runtime/request-errors.ts';

/** The one rule for the ids of threads, their tasks and turns, which also name files. */
export function validateThreadId(value: unknown, refusal = 'A valid thread id is required.'): string {
  const id = textOf(value).trim();
  if (!/^[A-Za-z0-9-]{8,100}$/.test(id)) throw invalidRequest(refusal);
  return id;
}
