import { cutWords } from '#shared/ai/told-words.ts';
import { isFilledText, isRecord, type JsonRecord, listOf, membersOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { NamedId, Transcript } from '#shared/providers/plan.ts';
import { argumentLabel, shownArguments } from '../../../turns/approvals/shown-arguments.ts';
import { providerCallKey, redactSensitiveFields } from './arguments.ts';
import { dataOfEntry, isErrorEntry } from './results.ts';

const MAX_DEPTH = 6;
const LONGEST_NAME = 100;
const MOST_DIFFERENCES = 2;
const LONGEST_RECORD = 2000;
const ROOM_FOR_RECORDS = 9000;
const MOST_IDS = 100;
/** How many members are told of a record without a name: who, what and when. */
const MOST_TOLD = 4;
const MOST_COMPARED = 50;
const ID = /(?:^| )(?:[gu]?u?id|key|number|no|nr|ref|reference)s?$/i;
/**
 * What looks like an id, as "k2" in `car`: other words and numbers, and times, may be an id only by chance.
 */
const LOOKS_LIKE_ID = /^(?!\d{4}-\d\d-)(?=.*\d)(?=.*[a-z])[\w.:-]{2,60}$/i;
/** A long number such as an order's, also "2026-119", but no date. A shorter one is often an amount. */
const LONG_NUMBER = /^(?!\d{4}\D\d\d?\D\d\d?$|\d\d?\D\d\d?\D\d{4}$)(?=.*\d{4})\d+(?:[-/]\d+)*$/;
const ID_WORD = '(?:id|key|uuid|number|no|nr|ref|reference)';
const OWN_IDS = ['id', 'key', 'uuid', 'number', 'ref', 'reference'];
const NAMES = ['name', 'title', 'subject', 'summary', 'displayName', 'display_name', 'label'];

/**
 * What the ids in a call stand for, as the app has told it: now, or before the call that this one changes was shown.
 * Nobody can check a mere "3", and the planner may have taken the wrong one.
 */
export function namesOfIds(
  body: unknown,
  transcript: Transcript = [],
  before: readonly NamedId[] = [],
): readonly NamedId[] {
  const told = recordsIn(transcript.map(dataOfEntry));
  const lines = linesIn(transcript);
  const ids = idsIn(body);
  // The other ids of a record that the call names by its own stand for something else, such as its list.
  const byOwnId = new Set(ids.flatMap((id) => ownRecords(id, told)));
  const others = told.filter((record) => !byOwnId.has(record));
  return ids.flatMap(([id, member]) => {
    const own = ownRecords([id, member], told);
    const meant = [...(isIdMember(member) ? recordsOf(id, [member], others) : []), ...own].filter(nameIn);
    const known = named(id, meant, told) ?? before.find((one) => isSame(one.of, id));
    if (known || meant.length > 0) return known ?? [];
    // A page of a list has a number, too.
    const isRecordOfId = (record: JsonRecord) => member === 'number' || !isSame(record.number, id);
    const line = own.length === 0 ? lineOf([id, member], lines) : '';
    return nameless(id, own.filter(isRecordOfId), told) ?? namedByLine(id, line) ?? [];
  });
}

/**
 * Whether what the planner says of a call names another record than its ids do. The person would approve the one by its
 * name, and the other would be changed.
 */
export function namesAnother(
  summary: string,
  body: unknown,
  known: readonly NamedId[],
  transcript: Transcript = [],
): boolean {
  const said = summary.toLowerCase();
  const wordsOf = (name: string) => name.toLowerCase().match(/[\p{L}\p{N}]{4,}/gu) ?? [name.toLowerCase()];
  const isMeant = ({ name, apart = '' }: NamedId) =>
    wordsOf(name || apart).some((word) => said.includes(word));
  if (known.length === 0 || known.some(isMeant)) return false;
  // A new record may be called like an old one.
  const own = JSON.stringify(body).toLowerCase();
  const isSaid = (word: string) => word.length > 2 && said.includes(word) && !own.includes(word);
  return recordsIn(transcript.map(dataOfEntry)).some((record) => {
    const name = nameIn(record).toLowerCase();
    // What has no name is called by a word of what it says.
    const texts = known.every((one) => one.name)
      ? []
      : Object.values(record).filter((one) => isFilledText(one));
    return name ? isSaid(name) : texts.flatMap(wordsOf).some(isSaid);
  });
}

/** The arguments with the name of each id beside it. */
export function withNamesOfIds(body: unknown, known: readonly NamedId[]): unknown {
  return mapIds(body, (id) => {
    const { name, apart } = known.find((one) => isSame(one.of, id)) ?? {};
    const told = [name && `“${name}”`, apart].filter(Boolean).join(' – ');
    return told ? `${id} (${told})` : id;
  });
}

/**
 * Names of a tool that takes a list as it shall be from then on. One that adds, sends or removes takes only
 * what is new or goes.
 */
const REPLACES = /\b(?:change|edit|modify|patch|put|replace|save|set|update|upsert|write)\b/i;

/**
 * The arguments with what the record that they name has in a list of the same name and the call leaves out: the other
 * lines of an order would go unseen when one is added.
 */
export function withLeftOut(tool: string, body: unknown, transcript: Transcript = []): unknown {
  const told = recordsIn(transcript.map(dataOfEntry));
  function look(value: unknown, outer: readonly JsonRecord[] = []): unknown {
    if (Array.isArray(value)) return value.map((one) => look(one, outer));
    if (!isRecord(value)) return value;
    const plain = Object.entries(value).filter(([, one]) => typeof one !== 'object');
    const ids = idsIn(Object.fromEntries(plain));
    const ownIds = ids.filter(([, member]) => OWN_IDS.includes(member));
    const own = (ownIds.length > 0 ? ownIds : ids).flatMap((id) => ownRecords(id, told));
    const known = own.length > 0 ? own : outer;
    const members = Object.entries(value).flatMap(([name, one]) => {
      const member = [name, look(one, known)] as const;
      const having = known.filter((record) => Array.isArray(record[name]));
      // A task and its project may both have labels.
      const isClear = new Set(having.map(nameIn)).size === 1;
      if (!Array.isArray(one) || !isClear) return [member];
      const missing = listOf(membersOf(redactSensitiveFields(having.at(-1)))[name]).filter(
        (old) => !Array.isArray(old) && !one.some((now) => isSameEntry(old, now)),
      );
      const names = missing.map((old) => nameIn(membersOf(old)) || old);
      return names.length > 0 ? [member, [`${argumentLabel(name)} left out`, names] as const] : [member];
    });
    return Object.fromEntries(members);
  }
  return REPLACES.test(argumentLabel(tool)) ? look(body) : body;
}

/**
 * Whether two entries of a list are the same. A guest may be a record in one place and a mere address in the
 * other, and of a line only the quantity may change.
 */
function isSameEntry(old: unknown, now: unknown): boolean {
  const isAlike = (one: unknown, other: unknown) => String(one).toLowerCase() === String(other).toLowerCase();
  if (!isRecord(old)) return (isRecord(now) ? Object.values(now) : [now]).some((one) => isAlike(old, one));
  if (!isRecord(now)) return Object.values(old).some((one) => isAlike(one, now));
  const common = Object.keys(old).filter((name) => name in now && typeof old[name] !== 'object');
  const telling =
    common.find(isIdMember) ?? common.find((name) => typeof old[name] === 'string') ?? common[0];
  return telling === undefined || isAlike(old[telling], now[telling]);
}

type Id = readonly [id: unknown, member: string];

function idsIn(body: unknown): Id[] {
  const ids: Id[] = [];
  mapIds(body, (...id) => ids.push(id));
  return ids.slice(0, MOST_IDS);
}

/** Changes every id in the arguments, also in the records of a call that changes several at once. */
function mapIds(value: unknown, change: (id: unknown, member: string) => unknown, member = ''): unknown {
  if (Array.isArray(value)) return value.map((one) => mapIds(one, change, member));
  if (isRecord(value)) {
    return Object.fromEntries(Object.entries(value).map(([name, one]) => [name, mapIds(one, change, name)]));
  }
  const isId = isIdMember(member) || (isFilledText(value) && LOOKS_LIKE_ID.test(value));
  return isId || LONG_NUMBER.test(String(value)) ? change(value, member) : value;
}

const isIdMember = (member: string) => ID.test(argumentLabel(member));

/** The name of what an id stands for. Nothing when records of different kinds have the same one. */
function named(id: unknown, meant: readonly JsonRecord[], told: readonly JsonRecord[]): NamedId | undefined {
  const [name, ...others] = new Set(meant.map(nameIn));
  if (!name || others.length > 0) return undefined;
  const namesakes = told.filter(
    (record) =>
      nameIn(record) === name && !meant.includes(record) && OWN_IDS.some((member) => member in record),
  );
  const apart = differences(meant, namesakes);
  return { of: String(id), name, ...(apart && { apart }) };
}

/**
 * What tells a record without a name. A trip or a payment has none: it is known by what it says otherwise
 * than those beside it.
 */
function nameless(id: unknown, own: readonly JsonRecord[], told: readonly JsonRecord[]): NamedId | undefined {
  const [kind, ...others] = new Set(own.map(kindOf));
  if (!kind || others.length > 0) return undefined;
  const beside = told.filter((record) => !own.includes(record) && kindOf(record) === kind);
  // It may begin with its id, by another name.
  const rest = own.map((record) => {
    const [first, ...more] = Object.entries(record);
    return Object.fromEntries(isSame(first?.[1], id) ? more : [first!, ...more]);
  });
  const apart = differences(rest, beside.length > 0 ? beside.slice(0, MOST_COMPARED) : [{}], MOST_TOLD);
  return apart ? { of: String(id), name: '', apart } : undefined;
}

function namedByLine(id: unknown, line: string): NamedId | undefined {
  const cells = line
    .split(/\s*[|\t]\s*|\s+—\s+|\s{2,}/)
    .filter((cell) => cell && !isSame(cell, id) && !OWN_ID_LINE.test(cell));
  return line ? { of: String(id), name: '', apart: cutWords(cells.join('; '), LONGEST_NAME) } : undefined;
}

/** Records of one kind begin alike. */
const kindOf = (record: JsonRecord) => Object.keys(record).slice(0, 2).join(' ');

function nameIn(record: JsonRecord): string {
  const name = NAMES.map((member) => record[member]).find((name) => isFilledText(name));
  return name ? name.trim().slice(0, LONGEST_NAME) : '';
}

/** The first things, other than an id, that the app tells otherwise of those that have the same name. */
function differences(
  meant: readonly JsonRecord[],
  namesakes: readonly JsonRecord[],
  most = MOST_DIFFERENCES,
): string {
  // What was told last is how it stands.
  const own = fieldsOf(Object.assign({}, ...meant));
  const others = namesakes.map(fieldsOf);
  return own
    .filter((field) => others.some((other) => !other.includes(field)))
    .slice(0, most)
    .map((field) => cutWords(field, LONGEST_NAME))
    .join('; ');
}

const fieldsOf = (record: JsonRecord) =>
  shownArguments(redactSensitiveFields(record))
    .fields.filter(({ label }) => !ID.test(label))
    .map(({ label, value }) => `${label}: ${value}`.replace(/\s+/g, ' '));

/**
 * The records that an id stands for. Those without a member called so have it under any other name, such as "sku", before
 * all else that they say but their names. A mere number may be an amount: that one comes first, and the call names it alike.
 */
function ownRecords([id, member]: Id, told: readonly JsonRecord[]): readonly JsonRecord[] {
  const called = recordsOf(id, OWN_IDS, told);
  if (called.length > 0) return called;
  const isSure = LOOKS_LIKE_ID.test(String(id));
  const isName = (name: string, value: unknown) => NAMES.includes(name) || /\s/.test(String(value));
  const ownOf = (record: JsonRecord) =>
    Object.keys(record).find((name) => !isSure || !isName(name, record[name])) ?? '';
  const found = told.filter(
    (record) =>
      isSame(record[ownOf(record)], id) &&
      !OWN_IDS.some((name) => name in record) &&
      (isSure || isCalledAlike(ownOf(record), member)),
  );
  const [first] = found;
  if (!first) return [];
  // What several things share is none's id, such as the kind of a paragraph.
  const alike = told.filter((record) => kindOf(record) === kindOf(first));
  const ids = alike.map((record) => String(record[ownOf(first)]));
  const things = alike.map((record, at) => JSON.stringify([ids[at], Object.values(record).slice(0, 2)]));
  const isOwn = new Set(ids).size === new Set(things).size;
  // A sum with its currency is a record, too, but seldom in a list.
  return isOwn && (isSure || isIdMember(member) || alike.length > found.length) ? found : [];
}

/**
 * Whether two names of members mean the same, as "order" and "order_id", "gid" and "task_gid", "no" and
 * "order".
 */
function isCalledAlike(one: string, other: string): boolean {
  const [own, named] = [one, other].map((name) => argumentLabel(name).toLowerCase());
  const bare = (label: string) => label.replace(ID, '') || label;
  return !own!.replace(ID, '') || bare(own!) === bare(named!) || named!.endsWith(` ${own}`);
}

const recordsOf = (id: unknown, members: readonly string[], told: readonly JsonRecord[]) =>
  told.filter((record) => members.some((member) => isSame(record[member], id)));

function recordsIn(told: readonly unknown[]): JsonRecord[] {
  const found: JsonRecord[] = [];
  function look(value: unknown, depth = 0): void {
    if (typeof value !== 'object' || value === null || depth > MAX_DEPTH) return;
    if (isRecord(value)) found.push(value);
    for (const member of Object.values(value)) look(member, depth + 1);
  }
  for (const data of told) look(data);
  return found;
}

/** What apps have answered in words, such as a table, line by line. The same call, made again, tells how it stands. */
function linesIn(transcript: Transcript): string[] {
  const texts = transcript.flatMap((entry) => {
    const { structuredContent = entry.result, text } = membersOf(entry.result);
    // Servers put a mere text into a record, under this name.
    const said = text ?? membersOf(structuredContent).result ?? structuredContent;
    const isText = typeof said === 'string' && !isErrorEntry(entry) && parseJson(said) === undefined;
    return isText ? [[providerCallKey(entry), said] as const] : [];
  });
  return [...new Set([...new Map(texts).values()].flatMap(linesOf))];
}

const OWN_ID_LINE = new RegExp(String.raw`^\W*(?:[\w ]* )?${ID_WORD}\W+[\w.-]*\d[\w.-]*\W*$`, 'i');

/** The lines of a text. A record whose id stands on a line of its own is one line. */
function linesOf(text: string): string[] {
  return text.split(/\n\s*\n/).flatMap((block) => {
    const lines = block.split('\n').flatMap((line) => line.trim() || []);
    const [id, ...others] = lines.filter((line) => OWN_ID_LINE.test(line));
    const isTable = lines.some((line) => line !== id && /^\W*\d/.test(line));
    return id && others.length === 0 && !isTable ? [lines.join(' | ')] : lines;
  });
}

/**
 * The one line that tells of a record, as it stands. A mere number may be an amount or a day, and "me" any word: such
 * is an id only where it begins a line, or is called one. So is "r10" in `rehearsal`; "10am" in `start` is none.
 */
function lineOf([id, member]: Id, lines: readonly string[]): string {
  const isCalledId = isIdMember(member);
  if (id === null || id === '' || (!isCalledId && /^\d.*[a-z]/i.test(String(id)))) return '';
  const word = String.raw`(?<![\w.-])${RegExp.escape(String(id))}(?![\w-]|[.,]\d)`;
  const first = String.raw`^[|*\s[(#-]*${word}(?=[\])*]|\s*[|:,;\t–—]|\s+-\s|\s{2})`;
  const called = String.raw`(?:#|\b${ID_WORD}\b\W{0,4})${word}`;
  const told = new RegExp(isCalledId && LOOKS_LIKE_ID.test(String(id)) ? word : `${first}|${called}`, 'i');
  const alone = new RegExp(String.raw`^\W*(?:[\w ]*${ID_WORD})?\W*${word}\W*$`, 'i');
  const [line = '', ...others] = lines.filter((line) => told.test(line));
  const saysMore = line.length > LONGEST_NAME || !alone.test(line);
  return others.length === 0 && saysMore ? line : '';
}

/**
 * The records whose ids a call names, as the app told them before it, each as JSON. Whoever wants one back that was
 * deleted or changed can have it only from this.
 */
export function recordsBefore(body: unknown, transcript: Transcript = []): string[] {
  const told = recordsIn(transcript.map(dataOfEntry));
  const lines = linesIn(transcript);
  let room = ROOM_FOR_RECORDS;
  const named = namesOfIds(body, transcript);
  const ids = idsIn(body).filter(([id]) => named.some((one) => isSame(one.of, id)));
  const records = ids.flatMap(([id, member]) => {
    // A list tells less of each than the record itself, and what was read last is true.
    const [known] = ownRecords([id, member], told)
      .toReversed()
      .toSorted((one, other) => Object.keys(other).length - Object.keys(one).length);
    return known
      ? recordInShort(membersOf(redactSensitiveFields(known)))
      : cutWords(lineOf([id, member], lines), LONGEST_RECORD) || [];
  });
  return [...new Set(records)].filter(({ length }) => {
    room -= length;
    return room >= 0;
  });
}

/**
 * A record as a short text, without its longest members where there is no room for all: half a text would be
 * put back as if it were all of it.
 */
function recordInShort(record: JsonRecord): string {
  const lengths = Object.entries(record).map((member) => [member[0], JSON.stringify(member).length] as const);
  let room = LONGEST_RECORD;
  const missing = new Set<string>();
  for (const [name, length] of lengths.toSorted(([, one], [, other]) => one - other)) {
    room -= length;
    if (room < 0) missing.add(name);
  }
  const told = Object.fromEntries(Object.entries(record).filter(([name]) => !missing.has(name)));
  const without = missing.size > 0 ? ` without its ${cutWords([...missing].join(', '), LONGEST_NAME)}` : '';
  return JSON.stringify(told) + without;
}

const isSame = (value: unknown, id: unknown) =>
  ['string', 'number'].includes(typeof value) && value !== '' && String(value) === String(id);
