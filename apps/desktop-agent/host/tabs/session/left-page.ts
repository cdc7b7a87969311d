import { createTextMeasures } from '#shared/writing/text-measures.in-page.ts';
import type { LeftDocument, LeftField, LeftStart } from './page/left-document.ts';
import type { TextChange } from './page/text-comparison.in-page.ts';
import { holdsWords } from './page/words-in-request.in-page.ts';

/**
 * How often a page gets its texts back. One that loads again because of what was put back would do so for
 * ever.
 */
const MOST_RETURNS = 5;
/** The fewest letters that are looked for in a request. A shorter text may stand in any request. */
const SHORTEST_SENT = 8;

/** What was left in a page when its tab went on, or lost it. */
export interface LeftPage {
  url: string;
  /** What was left in it and in its frames, by `placeOf`. */
  readonly documents: Map<string, LeftDocument>;
  /** It was lost after it had sent a form, and before the site answered. */
  readonly unanswered?: boolean;
  /** How often it came back since the person last did anything with it. */
  returns?: number;
}

/** What the person has not given up with the page: it went by itself, or before all of it was back. */
export function missedOf(page: LeftPage, nextUrl: string): LeftPage | undefined {
  const { url, returns = 0 } = page;
  if (returns > 0) return returns < MOST_RETURNS ? page : undefined;
  if (url !== nextUrl) return undefined;
  const documents = changeFields(page, (fields) => fields.filter(({ awaited }) => awaited));
  return [...documents.values()].some(({ fields }) => fields.length > 0) ? { url, documents } : undefined;
}

/** The page with what the site has got of it by one of these requests. */
export function withSent(page: LeftPage, requests: readonly { readonly body: string }[]): LeftPage {
  if (requests.length === 0) return page;
  const isSent = ({ value, changes = [] }: LeftField) => {
    const text = value || changes.map((change) => change.text).join(' ');
    return text.length >= SHORTEST_SENT && requests.some(({ body }) => holdsWords(body, text));
  };
  const documents = changeFields(page, (fields) =>
    fields.map((field) => (isSent(field) ? { ...field, sent: true } : field)),
  );
  return { ...page, documents };
}

export function withoutSent(page: LeftPage): LeftPage {
  return { ...page, documents: changeFields(page, (fields) => fields.filter(({ sent }) => !sent)) };
}

/**
 * The page without the mark of where the person was writing. Back and Forward interrupt nobody who was, nor
 * does the end of the application.
 */
export function notInUse(page: LeftPage): LeftPage {
  return {
    ...page,
    documents: changeFields(page, (fields) => fields.map((field) => ({ ...field, inUse: false }))),
  };
}

/** The page with what neither the person nor it has sent, if there is anything. */
export function unsentOf(page: LeftPage): LeftPage | undefined {
  const documents = changeFields(page, (fields) => fields.filter(({ sent, quiet }) => !sent && !quiet));
  return [...documents.values()].some(({ fields }) => fields.length > 0) ? { ...page, documents } : undefined;
}

export function changeFields(
  { documents }: LeftPage,
  change: (fields: readonly LeftField[]) => readonly LeftField[],
): LeftPage['documents'] {
  return new Map([...documents].map(([place, left]) => [place, { ...left, fields: change(left.fields) }]));
}

/** Adds the words that differ in each change, so that links and formats between them can stay. */
export function byWords(left: LeftDocument): LeftDocument {
  const { differences, differingLetters } = createTextMeasures();
  function split<Start extends LeftStart>(start: Start): Start {
    const { before = '', changes } = start;
    return { ...start, words: changes?.flatMap((change) => wordsOf(change, before)) };
  }
  function wordsOf(change: TextChange, before: string): readonly TextChange[] {
    const old = before.slice(change.start, change.end);
    if (!old.trim() || !change.text.trim()) return [change];
    const differing = differences(old, change.text);
    return differing.map((words) => {
      const found = differingLetters(words, old, change.text);
      const [start, end] = [change.start + found.start, change.start + found.end];
      const text = change.text.slice(found.newStart, found.newEnd);
      if (text) return { start, end, text };
      // Many editors don't hear of a mere deletion, so a letter beside it is written again.
      const [last = ''] = /\S[^\S\n]*$/u.exec(before.slice(0, start)) ?? [];
      const [next = ''] = (!last && /^\S/u.exec(before.slice(end))) || [];
      return { start: start - last.length, end: end + next.length, text: last + next };
    });
  }
  const fields = left.fields.map((field) => ({ ...split(field), later: field.later && split(field.later) }));
  return { ...left, fields };
}
