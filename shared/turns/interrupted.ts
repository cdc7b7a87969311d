import { textOf } from '../checks.ts';
import { brokenOff } from '../text/growing-markdown.ts';

interface EndedTurn {
  readonly status?: unknown;
  readonly assistantMessage?: unknown;
  readonly execution?: { readonly retryable?: unknown; readonly message?: unknown } | null;
}

/** Stands where the answer of a turn would be that nobody works on any more. An answer that comes after all replaces it. */
export const INTERRUPTED = 'This task was interrupted before it finished. Try it again to continue.';

/** The same where it had begun to change something. */
export const INTERRUPTED_AT_WORK =
  'This task was interrupted before it finished. Part of it may be done already, so check that before you ask for it again.';

/** What the remark below an answer begins with that broke off. */
export const INCOMPLETE = 'Incomplete draft — not verified.';

/** An answer that broke off in the middle stays as far as it came, and says why it ends there. */
export function unfinishedAnswer(written: string, why: string): string {
  const seen = brokenOff(written);
  return seen ? `${seen}\n\n---\n\n**${INCOMPLETE}** ${why}` : why;
}

/** The result of a turn that failed in the middle of its answer, with what had been written. */
export function withDraft<Result extends EndedTurn>(result: Result, written: string): Result {
  if (!written || result.status !== 'blocked' || !result.execution?.retryable) return result;
  const message = unfinishedAnswer(written, textOf(result.assistantMessage));
  return { ...result, assistantMessage: message, execution: { ...result.execution, message } };
}
