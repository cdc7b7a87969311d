import { beginningOf, partsOf, withRests } from '#shared/ai/told-words.ts';
import { isRecord } from '#shared/checks.ts';
import { withoutHandoffCredential } from '#shared/web/handoff-fragment.ts';

/** So many last characters tell which text it is. */
const ENOUGH = 80;

/**
 * An answer with whole texts in place of quoted beginnings. Only the beginning of a long message leaves the device, and
 * an answer that quotes it up to there means all of it. `sent` are the facts as they left, `given` the same ones whole.
 */
export function withWholeTexts(answer: unknown, sent: unknown, given: unknown): unknown {
  if (typeof answer === 'string') return withRests(answer, (quoted) => restAfter(quoted, sent, given));
  if (Array.isArray(answer)) return answer.map((member) => withWholeTexts(member, sent, given));
  if (!isRecord(answer)) return answer;
  const members = Object.entries(answer).map(([name, member]) => [name, withWholeTexts(member, sent, given)]);
  return Object.fromEntries(members);
}

function restAfter(quoted: string, sent: unknown, given: unknown): string | undefined {
  for (const beginning of messagesIn(sent).map(beginningOf)) {
    if (!beginning || !endAlike(quoted, beginning)) continue;
    const whole = messagesIn(given).find((text) => text.startsWith(beginning) && !beginningOf(text));
    if (whole) return whole.slice(beginning.length);
  }
  return undefined;
}

/** A quote may begin within the text, and other words may stand before it. */
function endAlike(quoted: string, beginning: string): boolean {
  const length = Math.min(quoted.length, beginning.length, ENOUGH);
  return length > 0 && quoted.slice(-length) === beginning.slice(-length);
}

function messagesIn(facts: unknown): string[] {
  if (typeof facts === 'string') return [withoutHandoffCredential(partsOf(facts).said.trim())];
  return typeof facts === 'object' ? Object.values(facts ?? {}).flatMap(messagesIn) : [];
}
