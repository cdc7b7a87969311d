// What was said in a conversation, as AI operations are told it: each message as text.
import { parseJson } from '../parse-json.ts';

const SHOWN = '\nShown for approval: ';
const CUT_OFF = ' [… cut off here]';

/** An answer, with what it had put before the person for approval. */
export const withShown = (answer: string, shown: unknown) => `${answer}${SHOWN}${JSON.stringify(shown)}`;

/** The words of a message, and what it had put before the person. */
export function partsOf(told: string): { readonly said: string; readonly shown?: unknown } {
  const at = told.lastIndexOf(SHOWN);
  const shown = at < 0 ? undefined : parseJson(told.slice(at + SHOWN.length));
  return shown === undefined ? { said: told } : { said: told.slice(0, at), shown };
}

/**
 * The beginning of a long message, marked as such: half a letter would be taken for all of it. What was shown for
 * approval is never cut.
 */
export function cutWords(told: string, mostChars: number): string {
  const { said } = partsOf(told);
  if (said.length <= mostChars) return told;
  const beginning = said.slice(0, Math.max(0, mostChars - CUT_OFF.length)).replace(/\s+\S*$/, '');
  return `${beginning.toWellFormed()}${CUT_OFF}${told.slice(said.length)}`;
}

/**
 * A message of at most this length, for an operation that takes no longer texts at all: what was shown for approval
 * goes if it must.
 */
export function wordsWithin(told: string, mostChars: number): string {
  const cut = cutWords(told, mostChars);
  return cut.length <= mostChars ? cut : cutWords(partsOf(told).said, mostChars);
}

/** A text of which only the beginning is known, marked as such. */
export const asBeginning = (text: string) => `${text}${CUT_OFF}`;

/** What is left of a text that was cut; undefined for a whole one. */
export const beginningOf = (told: string): string | undefined =>
  told.endsWith(CUT_OFF) ? told.slice(0, -CUT_OFF.length) : undefined;

/** A text with its cut parts back in place: `restAfter` gets the words before a cut and gives what followed them. */
export function withRests(told: string, restAfter: (beginning: string) => string | undefined): string {
  const [first = '', ...others] = told.split(CUT_OFF);
  return others.reduce((whole, next) => `${whole}${restAfter(whole) ?? CUT_OFF}${next}`, first);
}

/** Whether a message is this one, or the beginning of it. */
export function isSameMessage(told: string, message: string): boolean {
  const beginning = beginningOf(told);
  return beginning === undefined ? told === message : message.startsWith(beginning);
}
