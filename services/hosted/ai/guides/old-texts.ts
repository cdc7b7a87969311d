// What the conversation has of a page or record of an app, where somebody may have written something since.
import type { AnyFacts } from '#shared/ai/operations.ts';
import { partsOf } from '#shared/ai/told-words.ts';
import { isRecord, type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { SOURCE } from '#shared/providers/tools.ts';
import { valuesIn } from './answers.ts';
import { FINDS, wordsOf } from './provider-calls.ts';

const WORDS_IN_ROW = 4;
/**
 * How many successive rows no new text shares by chance. Where a line was taken out again, or where one piece
 * of a page ends and the next was read, there are fewer.
 */
const MOST_ROWS = 6;

/** Names of a tool that adds something and replaces nothing. */
const ADDS = /(?:^|[._-])(?:add|append|create|insert|new|post|reply|send)(?![a-z])/;

interface Call {
  readonly tool: { readonly name: string };
  readonly arguments?: JsonRecord;
}

/**
 * Whether a call writes what was once put before the person, and neither they nor the app have told since the request
 * began. In place of a whole page it would take out what was written there meanwhile.
 */
export function repeatsOldText({ tool, arguments: args }: Call, facts: AnyFacts): boolean {
  if (ADDS.test(tool.name)) return false;
  const { context, tools: _, ...asked } = facts;
  const { conversationMessages, ...told } = membersOf(context);
  const messages = listOf(conversationMessages).map((message) => {
    const { role, text, content } = membersOf(message);
    return { isPersons: role === 'user', ...partsOf(textOf(text || content)) };
  });
  const shown = new Set(rowsIn(messages.map((message) => message.shown)));
  if (shown.size === 0) return false;
  const known = new Set(rowsIn([asked, told, messages.filter(({ isPersons }) => isPersons)]));
  let successive = 0;
  return rowsIn(args).some((row) => {
    successive = shown.has(row) && !known.has(row) ? successive + 1 : 0;
    return successive === MOST_ROWS;
  });
}

/** The rows of words in a value, in texts and in JSON within them alike. */
function rowsIn(value: unknown): string[] {
  const text = JSON.stringify(value ?? '').replace(/\\+[nrt]/g, ' ');
  const words = text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  return words.slice(WORDS_IN_ROW - 1).map((_, at) => words.slice(at, at + WORDS_IN_ROW).join(' '));
}

/**
 * Whether a call puts a text in the place of one that no call has read. "Add a line to the page" makes many models give
 * only that line, and on the card it looks like what is added.
 */
export function replacesUnread(
  { tool, arguments: args = {} }: Call,
  { tools, transcript }: AnyFacts,
): boolean {
  const offered = listOf(tools).map(membersOf);
  // Which one, and its text. "A whole page as Markdown" may also be what a tool gives.
  if (Object.keys(args).length < 2 || !replacesText(tool.name, offered)) return false;
  const given = Object.values(args).map(String);
  const hasRead = listOf(transcript)
    .map(membersOf)
    .some(
      (call) =>
        !SEEKS.test(textOf(call.tool)) &&
        Object.values(membersOf(call.arguments)).some((value) => given.includes(String(value))),
    );
  return !hasRead && offered.some(({ name }) => READS_ONE.test(textOf(name)));
}

function replacesText(name: string, offered: readonly JsonRecord[]): boolean {
  const description = textOf(offered.find((one) => one.name === name)?.description);
  if (FINDS.test(name) || ADDS.test(name) || !TAKES_ALL.test(description)) return false;
  return WRITES.test(`${wordsOf(name).join(' ')} ${description}`);
}

/** "Writes a page (whole body)", "Overwrites the file", "Replaces the content of a note" */
const TAKES_ALL =
  /\boverwrit|\b(?:complete|entire|full|whole) (?:new )?(?:body|contents?|document|file|markdown|note|page|text)\b|\breplac\w+ (?:(?:an?|its|the) )?(?:(?:complete|entire|existing|full|whole) )?(?:body|contents?|document|file|note|page)\b/i;
const WRITES = /\b(?:chang|edit|overwrit|put|replac|sav|set|stor|submit|updat|upload|writ)/i;
const SEEKS = /(?:^|[ _-])(?:find|list|look|query|search)|(?:Find|List|Look|Query|Search)/;
const READS_ONE = /(?:^|[ _-])(?:fetch|get|open|read|show|view)(?=[_-]|[A-Z]|$)/;

/**
 * The lines that are lost when a call puts a text in the place of one that was read, the longest first, but none of which
 * the person speaks. "The server on that page is now b.example" makes small models give the changed line alone.
 */
export function lostLines({ tool, arguments: args = {} }: Call, facts: AnyFacts): string[] {
  const { tools, transcript, request, goal, context } = facts;
  const takesAll = replacesText(tool.name, listOf(tools).map(membersOf));
  if (!takesAll && !UPDATES.test(wordsOf(tool.name).join(' '))) return [];
  const [member, text] = longestOf(args);
  if (text.includes(SOURCE)) return [];
  const names = valuesIn({ ...args, [member]: '' }).filter(Boolean);
  const before = listOf(transcript)
    .map(membersOf)
    .findLast((call) => valuesIn(call.arguments).some((value) => names.includes(value)));
  if (!before) return [];
  const old = before.tool === tool.name ? before.arguments : before.result;
  // Most tools don't say that they replace. What the app keeps under the very same name is replaced all the same, and so is
  // a plain answer of which the new text is a version.
  const isPlain = typeof old === 'string' && !isRecord(parseJson(old));
  const [now, then] = [linesOf(text), linesOf(textIn(old, member, takesAll || isPlain))];
  if (isPlain && !takesAll && !isVersionOf(now, then)) return [];
  const said = wordsIn([request, membersOf(goal).outcome, membersOf(context).userRequest]);
  const lost = [...then.keys()].filter((line) => !now.has(line));
  const written = [...now.keys()].filter((line) => !then.has(line));
  // Each new line may stand for an old one.
  if (lost.length <= written.length) return [];
  return lost
    .filter((line) => wordsIn(line).isDisjointFrom(said))
    .flatMap((line) => then.get(line) ?? [])
    .toSorted((one, other) => other.length - one.length);
}

const UPDATES = /\b(?:change|edit|modify|put|save|set|update|write)\b/;

const longestOf = (data: JsonRecord): [member: string, text: string] =>
  Object.entries(data)
    .map(([name, value]): [string, string] => [name, typeof value === 'string' ? value : ''])
    .reduce((longest, one) => (one[1].length > longest[1].length ? one : longest), ['', '']);

/** The text that an app keeps under this name, or else the longest that it gave, without the lines about it above. */
function textIn(data: unknown, member: string, orLongest: boolean): string {
  const value = typeof data === 'string' ? (parseJson(data) ?? data) : data;
  if (typeof value === 'string') return orLongest ? value.replace(/^(?:[\w -]+:.*\n)+\s*\n/, '') : '';
  const own = isRecord(value) && value[member];
  if (typeof own === 'string') return own;
  return Object.values(value ?? {})
    .map((one) => textIn(one, member, orLongest))
    .reduce((longest, one) => (one.length > longest.length ? one : longest), '');
}

type Lines = ReadonlyMap<string, string>;

/** The lines and sentences of a text, by their words alone. */
const linesOf = (text: string): Lines =>
  new Map(
    text
      .split(/\n+|(?<=[.!?])\s+|<[^>]*>/)
      .map((line) => [(line.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).join(' '), line.trim()] as const)
      .filter(([words]) => /\p{L}/u.test(words)),
  );

/** Whether a line of one text has half the words of a line of the other: no comment or message has. */
const isVersionOf = (now: Lines, then: Lines) =>
  [...now.keys()].some((line) => {
    const words = new Set(line.split(' '));
    const isAlike = (old: string) => 2 * words.intersection(new Set(old.split(' '))).size >= words.size;
    return words.size > 1 && [...then.keys()].some(isAlike);
  });

const wordsIn = (data: unknown) =>
  new Set(
    valuesIn([data])
      .join(' ')
      .toLowerCase()
      .match(/\p{L}{5,}/gu),
  );
