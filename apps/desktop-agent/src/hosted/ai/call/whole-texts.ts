import { beginningOf, partsOf, withRests } from '#shared/ai/told-words.ts';
import { isRecord } from '#shared/checks.ts';
import { withoutHandoffCredential } from '#shared/web/handoff-fragment.ts';

/** How many last characters tell which text it is. */
const ENOUGH = 80;

/** What followed the beginning of a text that was told only in part, if these words end with it. */
type RestAfter = (quoted: string) => string | undefined;

/** An answer with whole texts in place of quoted beginnings. */
export function withWholeTexts<Answer>(answer: Answer, restAfter: RestAfter): Answer {
  return whole(answer) as Answer;

  function whole(part: unknown): unknown {
    if (typeof part === 'string') return withRests(part, restAfter);
    if (Array.isArray(part)) return part.map(whole);
    if (!isRecord(part)) return part;
    return Object.fromEntries(Object.entries(part).map(([name, member]) => [name, whole(member)]));
  }
}

/**
 * The rest of a message that an answer quotes. Only the beginning of a long one leaves the device, and an
 * answer that quotes it up to there means all of it. `sent` are the facts as they left, `given` the same ones
 * whole.
 */
export function restOfMessage(quoted: string, sent: unknown, given: unknown): string | undefined {
  for (const beginning of messagesIn(sent).map(beginningOf)) {
    if (!beginning || !endAlike(quoted, beginning)) continue;
    const whole = messagesIn(given).find((text) => text.startsWith(beginning) && !beginningOf(text));
    if (whole) return whole.slice(beginning.length);
  }
  return undefined;
}

/**
 * Whether a quote ends as a message's beginning does. It may begin within the text, and other words may stand
 * before it.
 */
export function endAlike(quoted: string, beginning: string): boolean {
  const length = Math.min(quoted.length, beginning.length, ENOUGH);
  return length > 0 && quoted.slice(-length) === beginning.slice(-length);
}

function messagesIn(facts: unknown): string[] {
  if (typeof facts === 'string') return [withoutHandoffCredential(partsOf(facts).said.trim())];
  return typeof facts === 'object' ? Object.values(facts ?? {}).flatMap(messagesIn) : [];
}
