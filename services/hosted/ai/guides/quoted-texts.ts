// Long texts that the person pasted, that were proposed before or that a tool gave, and that a reply uses as they stand. A model only
// quotes where one begins and ends: writing all of it again takes minutes, and changes words.
import { isDeepStrictEqual } from 'node:util';

import type { BrowserDecisionFacts } from '#shared/ai/facts/browser-decision.ts';
import type { ToldMessage } from '#shared/ai/facts/told.ts';
import { asBeginning, beginningOf, partsOf } from '#shared/ai/told-words.ts';
import { isRecord, type JsonRecord, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { ProjectedEvidence } from '#shared/policy/evidence/project-evidence.ts';
import { textsRead } from '#shared/policy/evidence/texts-read.ts';
import { UnfitReply } from './guide.ts';
import { withoutRemarks } from './remarks.ts';

const LONG_TEXT = 800;

/** As a whole value, and on a line of a longer one. Code has variables of that name: what is set there is no quote. */
const QUOTE = /^\s*\$quote[\s:]+(?![\s=])([\s\S]+)$/;
const QUOTING_LINE = /\$quote[ \t:]+(?![\s=])([\s\S]{1,400}?(?:…|\.{3}).*)/g;

/**
 * Where a text may be quoted from, what the person wants now coming first. What a tool has just given is newer than what
 * the conversation has of the same page.
 */
const SOURCES = [
  ...['message', 'request', 'userRequest', 'latestUserMessage', 'instruction', 'proposedCall', 'transcript'],
  ...['pendingTask', 'waiting', 'conversationMessages', 'conversation', 'goal'],
];

/** Texts of equal rank, of which none comes before another. */
type Equals = readonly string[];

/** The rule for quoting long texts, told only where there is one. */
export function quotingRule(facts: JsonRecord): string {
  if (!textsIn(facts).flat().some(isLong)) return '';
  return 'A long text that the person pasted, that was proposed before or that a tool gave is never written again where it goes somewhere as it stands, and never shortened. "$quote First five words … last five words", copied exactly, stands for all of it: as the whole value of a member, or on a line of its own between what you add. "$quote First five words …" goes on to its end, also where you see it cut off. Only texts can be quoted: a list or record is written out.';
}

const isLong = ({ length }: string) => length > LONG_TEXT;

/** What the model wrote, with the whole texts in place of its quotes. */
export function withQuotedTexts<Value>(written: Value, facts: JsonRecord): Value {
  let texts: readonly Equals[] | undefined;
  return expanded(written) as Value;

  function expanded(value: unknown): unknown {
    if (Array.isArray(value)) return value.map(expanded);
    if (isRecord(value)) {
      return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, expanded(member)]));
    }
    if (typeof value !== 'string' || !value.includes('$quote')) return value;
    texts ??= textsIn(facts);
    // Who was told of no quotes means something else.
    return texts.flat().some(isLong) ? withPassages(value, texts) : value;
  }
}

function withPassages(value: string, texts: readonly Equals[]): string {
  // What stands below a quote is an addition, also where the text has such a line already.
  const lines = value.replace(QUOTING_LINE, (_, line: string) => passageIn(texts, line) ?? refuse(line));
  const [, quote] = QUOTE.exec(value) ?? [];
  return quote && lines === value ? (passageIn(texts, quote) ?? refuse(quote)) : lines;
}

function refuse(quote: string): never {
  throw new UnfitReply(
    `No text has these words: ${quote.slice(0, 200)}. Copy its first words exactly, then " … ", then its last words, and nothing behind them on that line.`,
  );
}

/** All texts at these places, also those within what was shown for approval. Of the conversation the newest first. */
function textsIn(facts: JsonRecord): Equals[] {
  const context = membersOf(facts.context as Unread<BrowserDecisionFacts>);
  const places: JsonRecord[] = [facts, context, membersOf(context.taskContext)];
  return SOURCES.flatMap((name) =>
    places.flatMap(({ [name]: value }) => {
      if (name === 'transcript') return textsOfTools(value);
      if (!name.startsWith('conversation')) return stringsIn(value).map((text) => [text]);
      return listOf(value)
        .toReversed()
        .flatMap((message) => {
          const { text, content } = membersOf(message as Unread<ToldMessage>);
          const { said, shown } = partsOf(textOf(text || content));
          return [...stringsIn(shown), withoutRemarks(said)].map((one) => [one]);
        });
    }),
  );
}

/**
 * What tools gave, and what was written since: a page that was read before is no longer as it was. Of a call that was made
 * again only the last result counts. JSON is quoted as such only for words that none of its texts has.
 */
function textsOfTools(transcript: unknown): Equals[] {
  const entries = listOf(transcript).map((entry) => membersOf(entry as Unread<ProjectedEvidence>));
  const isOld = (entry: (typeof entries)[number] | undefined) =>
    entry?.arguments !== undefined &&
    entries
      .slice(entries.indexOf(entry) + 1)
      .some(({ tool, arguments: given }) => tool === entry.tool && isDeepStrictEqual(given, entry.arguments));
  const current = entries.filter((entry) => !isOld(entry));
  const read = textsRead(entries)
    .filter(({ reference }) => !isOld(entries.find(({ resultRef }) => resultRef === reference)))
    .map(({ text, nextOffset }) => (nextOffset === null ? text : asBeginning(text)));
  const lastRead = entries.findLastIndex(({ result }) => stringsIn(result).some(isLong));
  const written = entries.slice(lastRead + 1).flatMap((change) => stringsIn(change.arguments));
  const shown = current.filter((entry) => textsRead([entry]).length === 0).map(({ result }) => result);
  const data = shown.map((result) => parseJson(textOf(result)) ?? result);
  return [[...read, ...written, ...data.flatMap(stringsIn)], shown.flatMap(stringsIn)];
}

function stringsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  return typeof value === 'object' ? Object.values(value ?? {}).flatMap(stringsIn) : [];
}

function passageIn(texts: readonly Equals[], quote: string): string | undefined {
  for (const equals of texts) {
    const [found, other] = new Set(equals.flatMap((text) => [...passagesOf(text, quote)]));
    if (other !== undefined) throw new UnfitReply(unclear(quote));
    if (found) return found;
  }
  return undefined;
}

const unclear = (quote: string) =>
  `These words stand in more than one place, so it is not clear what is meant: ${quote.slice(0, 400)}. Copy more words on both sides of " … " (of a table or list the whole line before, too), until each side stands in one place only. No words behind " … " mean to the very end. Of several texts that begin alike, copy the last words, too.`;

/**
 * From the first words to the last, with the mark of a list, table or heading before them and the full stop behind them.
 * Where that may be several passages, two of them are enough to tell. What goes on to where the text was cut keeps that
 * mark: the application has the rest, and puts it there.
 */
function passagesOf(text: string, quote: string): ReadonlySet<string> {
  const passages = new Set<string>();
  const [first = '', last = ''] = quote.split(/\s*(?:…|\.{3})\s*/, 2).map((words) => words.trim());
  if (!first) return passages;
  const plain = withPlainQuotes(text);
  const placesOf = (pattern: string) =>
    [...plain.matchAll(new RegExp(pattern, 'gimu'))].map(
      ({ index, 0: { length } }) => [index, index + length] as const,
    );
  const begins = placesOf(`(?:^[ \\t]*[-*#>|]+[ \\t]+)?${wordsOf(first)}`);
  if (begins.length === 0) return passages;
  const ends = last
    ? placesOf(`${wordsOf(last)}[\\p{L}\\p{N}]*[.!?…)]*`).map(([, end]) => end)
    : [text.trimEnd().length];
  const cutAt = beginningOf(text)?.length ?? Number.POSITIVE_INFINITY;
  for (const [begin, behindFirst] of begins) {
    for (const end of ends) {
      if (last && end <= behindFirst) continue;
      passages.add(text.slice(begin, end >= cutAt ? undefined : end));
      if (passages.size > 1) return passages;
    }
  }
  return passages;
}

const wordsOf = (words: string) => withPlainQuotes(words).split(/\s+/).map(RegExp.escape).join('\\s+');

/** The text with plain quotation marks, as long as itself. */
const withPlainQuotes = (text: string) => text.replace(/[‘’]/g, "'").replace(/[“”]/g, '"');
