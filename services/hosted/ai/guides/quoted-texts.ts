// Long texts that the person pasted, that were proposed before or that a tool gave, and that a reply uses as they stand. A model only
// quotes where one begins and ends: writing all of it again takes minutes, and changes words.
import type { BrowserDecisionFacts } from '#shared/ai/facts/browser-decision.ts';
import type { ToldMessage } from '#shared/ai/facts/told.ts';
import { beginningOf, partsOf } from '#shared/ai/told-words.ts';
import { isRecord, type JsonRecord, listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { ReadEvidence } from '#shared/policy/evidence/describe-evidence.ts';
import type { ProjectedEvidence } from '#shared/policy/evidence/project-evidence.ts';
import { UnfitReply } from './guide.ts';

const LONG_TEXT = 800;

/** As a whole value, and on a line of a longer one. Code has variables of that name: what is set there is no quote. */
const QUOTE = /^\s*\$quote[\s:]+(?![\s=])([\s\S]+)$/;
const QUOTING_LINE = /\$quote[ \t:]+(?![\s=])([\s\S]{1,150}?(?:…|\.{3}).*)/g;

/** Where a text may be quoted from, what the person wants now coming first. */
const SOURCES = [
  ...['message', 'request', 'userRequest', 'latestUserMessage', 'instruction', 'proposedCall'],
  ...['pendingTask', 'waiting', 'conversationMessages', 'conversation', 'goal', 'transcript'],
];

/** Told only where there is a text to quote. */
export function quotingRule(facts: JsonRecord): string {
  if (!textsIn(facts).some(isLong)) return '';
  return 'A long text that the person pasted, that was proposed before or that a tool gave is never written again where it goes somewhere as it stands, and never shortened. "$quote First five words … last five words", copied exactly, stands for all of it: as the whole value of a member, or on a line of its own between what you add. "$quote First five words …" goes on to its end, also where you see it cut off.';
}

const isLong = ({ length }: string) => length > LONG_TEXT;

/** What the model wrote, with the whole texts in place of its quotes. */
export function withQuotedTexts<Value>(written: Value, facts: JsonRecord): Value {
  let texts: readonly string[] | undefined;
  return expanded(written) as Value;

  function expanded(value: unknown): unknown {
    if (Array.isArray(value)) return value.map(expanded);
    if (isRecord(value)) {
      return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, expanded(member)]));
    }
    if (typeof value !== 'string' || !value.includes('$quote')) return value;
    texts ??= textsIn(facts);
    // Who was told of no quotes means something else.
    return texts.some(isLong) ? withPassages(value, texts) : value;
  }
}

function withPassages(value: string, texts: readonly string[]): string {
  const [, quote] = QUOTE.exec(value) ?? [];
  const whole = quote && passageIn(texts, quote);
  if (whole) return whole;
  const lines = value.replace(QUOTING_LINE, (_, line: string) => passageIn(texts, line) ?? refuse(line));
  return quote && lines === value ? refuse(quote) : lines;
}

function refuse(quote: string): never {
  throw new UnfitReply(
    `No text has these words: ${quote.slice(0, 200)}. Copy its first words exactly, then " … ", then its last words, and nothing behind them on that line.`,
  );
}

/** All texts at these places, also those within what was shown for approval. Of the conversation the newest first. */
function textsIn(facts: JsonRecord): string[] {
  const context = membersOf(facts.context as Unread<BrowserDecisionFacts>);
  const places: JsonRecord[] = [facts, context, membersOf(context.taskContext)];
  return SOURCES.flatMap((name) =>
    places.flatMap(({ [name]: value }) => {
      if (name === 'transcript') return textsOfTools(value);
      if (!name.startsWith('conversation')) return stringsIn(value);
      return listOf(value)
        .toReversed()
        .flatMap((message) => {
          const { text, content } = membersOf(message as Unread<ToldMessage>);
          const { said, shown } = partsOf(textOf(text || content));
          return [...stringsIn(shown), said];
        });
    }),
  );
}

/** What tools gave, also as JSON text. A result that was too large to show has been read piece by piece. */
function textsOfTools(transcript: unknown): string[] {
  const read = new Map<string, string>();
  const shown = listOf(transcript).flatMap((entry) => {
    const { result } = membersOf(entry as Unread<ProjectedEvidence>);
    const { reference, path, offset, value } = membersOf(result as Unread<ReadEvidence>);
    if (!reference || typeof value !== 'string')
      return [...stringsIn(parseJson(textOf(result))), ...stringsIn(result)];
    const before = read.get(`${reference}${path}`) ?? '';
    if (offset === before.length) read.set(`${reference}${path}`, before + value);
    return value;
  });
  return [...read.values(), ...shown];
}

function stringsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  return typeof value === 'object' ? Object.values(value ?? {}).flatMap(stringsIn) : [];
}

function passageIn(texts: readonly string[], quote: string): string | undefined {
  for (const text of texts) {
    const found = passageOf(text, quote);
    if (found) return found;
  }
  return undefined;
}

/**
 * From the first words to the last, with the mark of a list or heading before them and the full stop behind them. What
 * goes on to where the text was cut keeps that mark: the application has the rest, and puts it there.
 */
function passageOf(text: string, quote: string): string | undefined {
  const [first = '', last = ''] = quote.split(/\s*(?:…|\.{3})\s*/, 2).map((words) => words.trim());
  if (!first) return undefined;
  const plain = withPlainQuotes(text);
  const begins = new RegExp(`(?:^[ \\t]*[-*#>]+[ \\t]+)?${wordsOf(first)}`, 'im').exec(plain);
  if (!begins) return undefined;
  if (!last) return text.slice(begins.index).trimEnd();
  const ends = [...plain.matchAll(new RegExp(`${wordsOf(last)}[\\p{L}\\p{N}]*[.!?…)]*`, 'giu'))].at(-1);
  const end = ends ? ends.index + ends[0].length : 0;
  if (end <= begins.index) return undefined;
  const isCutThere = end >= (beginningOf(text)?.length ?? Number.POSITIVE_INFINITY);
  return text.slice(begins.index, isCutThere ? undefined : end);
}

const wordsOf = (words: string) => withPlainQuotes(words).split(/\s+/).map(RegExp.escape).join('\\s+');

/** As long as the text itself. */
const withPlainQuotes = (text: string) => text.replace(/[‘’]/g, "'").replace(/[“”]/g, '"');
