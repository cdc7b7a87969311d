// Whether a row of live captions tells again what another one has told, and what the two say together.

/** A text with its words, and where each begins. */
export interface Told {
  readonly text: string;
  readonly words: readonly string[];
  readonly starts: readonly number[];
}

export interface Retelling {
  readonly text: string;
  /** `alike`: so far word for word. `likely`: the beginning is gone, or some words are corrected. */
  readonly kind: 'alike' | 'likely' | 'possible';
  /** How many words are in both. */
  readonly common: number;
}

/** Where writing has no spaces, every letter counts as a word. */
const WORDS =
  /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Thai}\p{sc=Laoo}\p{sc=Khmr}\p{sc=Mymr}]|[[\p{L}\p{N}]--[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Thai}\p{sc=Laoo}\p{sc=Khmr}\p{sc=Mymr}]]+/gv;

export function readWords(text: string): Told {
  const found = [...text.matchAll(WORDS)];
  return { text, words: found.map(([word]) => word.toLowerCase()), starts: found.map(({ index }) => index) };
}

/** How many words of a row tell where it begins in what was told before. */
const BEGINNING = 100;
/**
 * How many words two rows must share. Somebody may begin two sentences with the same words, or end one and
 * begin the next.
 */
const ENOUGH_WORDS = 4;
/** The same where the rest is otherwise. "We need ten tables" may well follow "We need ten chairs". */
const ENOUGH_OTHERWISE = 8;
const FEW_WORDS = 3;

export function retell(before: Told, now: Told): Retelling | undefined {
  const shorter = Math.min(before.words.length, now.words.length);
  if (isAlike(before.words, now.words)) {
    const { text } = before.words.length > now.words.length ? before : now;
    return { text, kind: 'alike', common: shorter };
  }
  const { at, from, score, isSame } = findBeginning(before.words, now.words);
  if (score < 0) return undefined;
  const left = before.words.slice(at);
  const isWhole = from === 0 && isAlike(left, now.words);
  const kind = score >= (isSame ? ENOUGH_WORDS : ENOUGH_OTHERWISE) ? 'likely' : 'possible';
  if (isWhole && left.length > now.words.length) return { text: before.text, kind, common: score };
  // Its first words may also be fewer since they were corrected.
  const hasLostBeginning = from === 0 ? at > 0 : at - from > FEW_WORDS;
  const text = hasLostBeginning
    ? before.text.slice(0, before.starts[at]) + now.text.slice(now.starts[from])
    : now.text;
  return { text, kind, common: score };
}

/** Whether one row has grown from the other, by whole words: "Nobody came" has not grown from "No". */
const isAlike = (one: readonly string[], other: readonly string[]) =>
  one.length > other.length
    ? other.every((word, index) => word === one[index])
    : one.every((word, index) => word === other[index]);

/**
 * Lays the beginning of a row over the end of what was told, where most words are the same: each that is in both counts
 * one, each other takes one off. `at` and `from` are the places of the first word that is in both.
 */
function findBeginning(told: readonly string[], shown: readonly string[]) {
  const first = Math.max(0, told.length - shown.length - BEGINNING / 2);
  const last = Math.min(told.length, first + BEGINNING * 3);
  const beginning = shown.slice(0, BEGINNING);
  const beyond = shown.length - beginning.length;
  const nothing: Cell = { score: 0, at: -1, from: -1, isSame: false };
  let best = { ...nothing, score: -1 };
  let above = [nothing, ...beginning.map((_, index) => ({ ...nothing, score: -1 - index }))];
  for (let at = first; at < last; at += 1) {
    const row = [nothing];
    for (const [from, other] of beginning.entries()) {
      const [before, skipped, added] = [above[from], above[from + 1], row[from]] as [Cell, Cell, Cell];
      if (told[at] === other)
        row.push({ ...(before.at < 0 ? { at, from } : before), score: before.score + 1, isSame: true });
      else {
        const next = [skipped, added].reduce((one, two) => (two.score > one.score ? two : one), before);
        row.push({ ...next, score: next.score - 1, isSame: false });
      }
    }
    above = row;
    // What was told last is still there.
    const missing = Math.max(0, told.length - 1 - at - beyond);
    const whole = row.at(-1) ?? nothing;
    if (whole.score - missing > best.score) best = { ...whole, score: whole.score - missing };
  }
  if (last < told.length) return best;
  return above.slice(1).reduce((one, other) => (other.score > one.score ? other : one), best);
}

interface Cell {
  readonly score: number;
  readonly at: number;
  readonly from: number;
  /** The last word is in both. */
  readonly isSame: boolean;
}
