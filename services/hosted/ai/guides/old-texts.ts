// What the conversation has of a page or record of an app, where somebody may have written something since.
import type { AnyFacts } from '#shared/ai/operations.ts';
import { partsOf } from '#shared/ai/told-words.ts';
import { isRecord, type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { SOURCE } from '#shared/providers/tools.ts';
import { defaultsLeftOut, EMPTY, takesOnlyNew } from '#shared/providers/whole-record.ts';
import { valuesIn } from './answers.ts';
import { FINDS, pickedBy, wordsOf } from './provider-calls.ts';

const WORDS_IN_ROW = 4;
/**
 * How many successive rows no new text shares by chance. Where a line was taken out again, or where one piece
 * of a page ends and the next was read, there are fewer.
 */
const MOST_ROWS = 6;

interface Call {
  readonly tool: { readonly name: string };
  readonly arguments?: JsonRecord;
}

/**
 * Whether a call writes what was once put before the person, and neither they nor the app have told since the request
 * began. In place of a whole page it would take out what was written there meanwhile.
 */
export function repeatsOldText({ tool, arguments: args = {} }: Call, facts: AnyFacts): boolean {
  if (takesOnlyNew(tool.name, args)) return false;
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
 * Whether a call puts a text in the place of one, and has no line that a call has read there. "Add a line to the page"
 * makes many models give only that line, and on the card it looks like what is added.
 */
export function replacesAll({ tool, arguments: args = {} }: Call, facts: AnyFacts): boolean {
  const { tools, transcript, context } = facts;
  const offered = listOf(tools).map(membersOf);
  // Which one, and its text. "A whole page as Markdown" may also be what a tool gives.
  if (Object.keys(args).length < 2) return false;
  // What is only saved may be new, unless something is to be added to it.
  const isThere = /\b(?:change|edit|modify|update)\b/.test(wordsOf(tool.name).join(' ')) || asksToAdd(facts);
  // A call that only corrects the one that waits was asked about before.
  const mayLose = isThere && !membersOf(context).proposedCall && putsText(tool.name, args, offered);
  if (takesOnlyNew(tool.name, args) || (!mayLose && !replacesText(tool.name, offered))) return false;
  const given = new Set(Object.values(args).map(String));
  const keepsSome = listOf(transcript)
    .map(membersOf)
    .some((call) => {
      const asked = new Set(Object.values(membersOf(call.arguments)).map(String));
      // The page's name may stand above its text, too.
      const now = linesOf([...given.difference(asked)].join('\n'));
      return (
        !given.isDisjointFrom(asked) &&
        [...linesOf(textsOf(call.result)).keys()].some((line) => now.has(line))
      );
    });
  return !keepsSome;
}

function replacesText(name: string, offered: readonly JsonRecord[]): boolean {
  const description = textOf(offered.find((one) => one.name === name)?.description);
  if (FINDS.test(name) || !TAKES_ALL.test(description)) return false;
  return WRITES.test(`${wordsOf(name).join(' ')} ${description}`);
}

/** Whether a tool that doesn't say so puts a text in the place of one. What it calls a title, a status or a comment is none. */
function putsText(name: string, args: JsonRecord, offered: readonly JsonRecord[]): boolean {
  const description = textOf(offered.find((one) => one.name === name)?.description);
  const words = wordsOf(name).join(' ');
  return UPDATES.test(words) && !REMARKS.test(words) && !ADDING.test(description) && textsIn(args).length > 0;
}

const UPDATES = /\b(?:change|edit|modify|patch|put|replace|save|set|update|write)\b/;
const REMARKS = /\b(?:comment|message|post|reply)\b/;
const ADDING = /^\W*(?:add|append|insert)s?\b/i;

/** The arguments whose names say that they are a text: "body", "note_text" */
const textsIn = (args: JsonRecord) =>
  Object.entries(args).filter(
    ([name, value]) => value && /^(?:body|contents?|html|markdown|text)$/.test(wordsOf(name).at(-1) ?? ''),
  );

/** All arguments, also those that an app takes within "fields". */
const membersIn = (args: JsonRecord): [name: string, value: unknown][] =>
  Object.entries(args).flatMap(([name, value]) => (isRecord(value) ? membersIn(value) : [[name, value]]));

/** What people write one thing after the other into, also where an app takes a list as a text. */
const GROWS = /^(?:description|keywords|labels|memo|notes?|remarks?|tags)$/;

/**
 * The lists and notes of a record that a call gives anew and no call has shown, in words: a search mostly tells names
 * alone. "Tag Kim as new" makes many models give only that tag, and the others are lost.
 */
export function setsUnseen(call: Call, facts: AnyFacts): string[] {
  const picks = pickedBy(call.tool.name, call.arguments ?? {}, facts.tools);
  const given = membersIn(call.arguments ?? {}).filter(([name, value]) =>
    Array.isArray(value)
      ? value.length > 0 && !value.some(Array.isArray) && !picks(name)
      : value && GROWS.test(wordsOf(name).at(-1) ?? ''),
  );
  const names = given.map(([name]) => name);
  return unseenOf(names, call, facts).map((name) => wordsOf(name).join(' '));
}

/** Whether a call leaves out what its tool may empty then, and no call has shown what the record has there. */
export function emptiesUnseen(call: Call, facts: AnyFacts): boolean {
  const tool = listOf(facts.tools).find((one) => membersOf(one).name === call.tool.name);
  const emptied = defaultsLeftOut(membersOf(tool).inputSchema, call.arguments ?? {}).filter(([, value]) =>
    EMPTY.includes(value),
  );
  const names = emptied.map(([name]) => name);
  return unseenOf(names, call, facts).length > 0;
}

/** Those of the names under which nothing has shown what the record has that a call changes. */
function unseenOf(names: readonly string[], { tool, arguments: args = {} }: Call, facts: AnyFacts): string[] {
  const words = wordsOf(tool.name).join(' ');
  const picks = pickedBy(tool.name, args, facts.tools);
  const picked = Object.entries(args).filter(([name]) => picks(name));
  const ids = new Set(picked.map(([, value]) => String(value)));
  // "place_order" has the customer's id, and changes nothing of theirs.
  const isOfOwn = picked.some(([name]) => {
    const [first = '', ...more] = wordsOf(name);
    return more.length === 0 || tool.name.toLowerCase().includes(first);
  });
  if (names.length === 0 || ids.size === 0 || !(isOfOwn || UPDATES.test(words))) return [];
  if (takesOnlyNew(tool.name, args) || REMARKS.test(words)) return [];
  const calls = listOf(facts.transcript).map(membersOf);
  const shown = JSON.stringify(calls.map(({ result }) => recordsWith(ids, result))).toLowerCase();
  return hasRead([...ids], facts) ? [] : names.filter((name) => !shown.includes(name.toLowerCase()));
}

/** Whether a call has asked for something by one of these values. A search mostly tells names alone, and a change nothing. */
export const hasRead = (values: readonly unknown[], { transcript }: AnyFacts): boolean =>
  listOf(transcript)
    .map(membersOf)
    .filter(({ tool }) => !onlySeeks(textOf(tool)) && !UPDATES.test(wordsOf(textOf(tool)).join(' ')))
    .some((call) => valuesIn(call.arguments).some((value) => values.map(String).includes(value)));

/** The records that have one of the ids, and the lines of a text. */
function recordsWith(ids: ReadonlySet<string>, read: unknown): unknown[] {
  const data = typeof read === 'string' ? (parseJson(read) ?? read) : read;
  if (typeof data === 'string')
    return data.split('\n').filter((line) => line.split(/[^\w.:-]+/).some((word) => ids.has(word)));
  const members = typeof data === 'object' ? Object.values(data ?? {}) : [];
  const isOne = isRecord(data) && members.some((one) => typeof one !== 'object' && ids.has(String(one)));
  return isOne ? [data] : members.flatMap((one) => recordsWith(ids, one));
}

const asksToAdd = ({ request, goal }: AnyFacts): boolean =>
  /(?<!\p{L})(?:add|append|also|put|dazu|ergänz\p{L}*|hinzu\p{L}*|ajout\p{L}*|añad\p{L}*|agreg\p{L}*|aggiung\p{L}*)(?!\p{L})/iu.test(
    valuesIn([request, membersOf(goal).outcome]).join(' '),
  );

/** "Writes a page (whole body)", "Overwrites the file", "Replaces the content of a note" */
const TAKES_ALL =
  /\boverwrit|\b(?:complete|entire|full|whole) (?:new )?(?:body|contents?|document|file|markdown|note|page|text)\b|\breplac\w+ (?:(?:an?|its|the) )?(?:(?:complete|entire|existing|full|whole) )?(?:body|contents?|document|file|note|page)\b/i;
const WRITES = /\b(?:chang|edit|overwrit|put|replac|sav|set|stor|submit|updat|upload|writ)/i;
const SEEKS = /(?:^|[ _-])(?:find|list|look|query|search)|(?:Find|List|Look|Query|Search)/;
const READS_ONE = /(?:^|[ _-])(?:fetch|get|open|read|show|view)(?=[_-]|[A-Z]|$)/;
/** Not "get_list", which gives all of one list. */
const onlySeeks = (tool: string) => SEEKS.test(tool) && !READS_ONE.test(tool);

/**
 * The lines that are lost when a call puts a text in the place of one that was read, the longest first, but none of which
 * the person speaks. "The server on that page is now b.example" makes small models give the changed line alone.
 */
export function lostLines({ tool, arguments: args = {} }: Call, facts: AnyFacts): string[] {
  const { transcript, request, goal, context } = facts;
  if (takesOnlyNew(tool.name, args) || REMARKS.test(wordsOf(tool.name).join(' '))) return [];
  const texts = textsIn(args);
  const [member, text] = longestOf(texts.length > 0 ? Object.fromEntries(texts) : args);
  if (text.includes(SOURCE)) return [];
  const names = valuesIn({ ...args, [member]: '' }).filter(Boolean);
  const before = listOf(transcript)
    .map(membersOf)
    .findLast((call) => valuesIn(call.arguments).some((value) => names.includes(value)));
  if (!before) return [];
  const old = before.tool === tool.name ? before.arguments : before.result;
  const [now, then] = [linesOf(text), linesOf(textIn(old, member))];
  const said = wordsIn([request, membersOf(goal).outcome, membersOf(context).userRequest]);
  const lost = [...then.keys()].filter((line) => !now.has(line));
  const written = [...now.keys()].filter((line) => !then.has(line));
  // Each new line may stand for an old one, but for what is to be added.
  if (lost.length <= written.length && !asksToAdd(facts)) return [];
  return lost
    .filter((line) => !written.some((one) => isAlike(one, line)))
    .filter((line) => wordsIn(line).isDisjointFrom(said))
    .flatMap((line) => then.get(line) ?? [])
    .toSorted((one, other) => other.length - one.length);
}

/** Whether a line has half the words of an earlier one, and so may be that with a change. */
function isAlike(line: string, earlier: string): boolean {
  const words = new Set(earlier.split(' '));
  return 2 * words.intersection(new Set(line.split(' '))).size >= words.size;
}

const longestOf = (data: JsonRecord): [member: string, text: string] =>
  Object.entries(data)
    .map(([name, value]): [string, string] => [name, typeof value === 'string' ? value : ''])
    .reduce((longest, one) => (one[1].length > longest[1].length ? one : longest), ['', '']);

/**
 * The text that an app keeps under this name. In an answer that is a mere text nobody can tell what belongs to the page, and
 * what the tool says beside it.
 */
function textIn(data: unknown, member: string): string {
  const value = typeof data === 'string' ? parseJson(data) : data;
  if (typeof value !== 'object' || value === null) return '';
  const own = isRecord(value) && value[member];
  if (typeof own === 'string') return own;
  return Object.values(value)
    .map((one) => textIn(one, member))
    .reduce((longest, one) => (one.length > longest.length ? one : longest), '');
}

/** All texts in an answer, each on lines of its own. */
function textsOf(data: unknown): string {
  const value = typeof data === 'string' ? (parseJson(data) ?? data) : data;
  return typeof value === 'object'
    ? Object.values(value ?? {})
        .map(textsOf)
        .join('\n')
    : textOf(value);
}

/** The lines and sentences of a text, by their words alone. */
const linesOf = (text: string) =>
  new Map(
    text
      .split(/\n+|(?<=[.!?])\s+|<[^>]*>/)
      .map((line) => [(line.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).join(' '), line.trim()] as const)
      .filter(([words]) => /\p{L}/u.test(words)),
  );

const wordsIn = (data: unknown) =>
  new Set(
    valuesIn([data])
      .join(' ')
      .toLowerCase()
      .match(/\p{L}{5,}/gu),
  );
