import { brokenOff } from '../text/growing-markdown.ts';

/** Stands where the answer of a turn would be that nobody works on any more. An answer that comes after all replaces it. */
export const INTERRUPTED = 'This task was interrupted before it finished. Try it again to continue.';

/** An answer that broke off in the middle stays as far as it came, and says why it ends there. */
export function unfinishedAnswer(written: string, why: string): string {
  const seen = brokenOff(written);
  return seen ? `${seen}\n\n---\n\n**Incomplete draft — not verified.** ${why}` : why;
}
