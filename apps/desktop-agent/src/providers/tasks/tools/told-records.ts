// The records that apps have told of in a task, and which of them an id stands for.
import { isFilledText, isRecord, type JsonRecord, membersOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { Transcript } from '#shared/providers/plan.ts';
import { NAMES } from '#shared/providers/whole-record.ts';
import { argumentLabel } from '../../../turns/approvals/shown-arguments.ts';
import { providerCallKey } from './arguments.ts';
import { ID, ID_WORD, type Id, idsIn, isIdMember, isSame, LOOKS_LIKE_ID, OWN_IDS } from './ids.ts';
import { dataOfEntry, isErrorEntry } from './results.ts';

const MAX_DEPTH = 6;
export const LONGEST_NAME = 100;

/** All records in what apps have answered, also those within others. */
export function recordsIn(transcript: Transcript): JsonRecord[] {
  const found: JsonRecord[] = [];
  function look(value: unknown, depth = 0): void {
    if (typeof value !== 'object' || value === null || depth > MAX_DEPTH) return;
    if (isRecord(value)) found.push(value);
    for (const member of Object.values(value)) look(member, depth + 1);
  }
  for (const entry of transcript) look(dataOfEntry(entry));
  return found;
}

export function nameIn(record: JsonRecord): string {
  const name = NAMES.map((member) => record[member]).find((name) => isFilledText(name));
  return name ? name.trim().slice(0, LONGEST_NAME) : '';
}

/** Records of one kind begin alike. */
export const kindOf = (record: JsonRecord) => Object.keys(record).slice(0, 2).join(' ');

export const recordsOf = (id: unknown, members: readonly string[], told: readonly JsonRecord[]) =>
  told.filter((record) => members.some((member) => isSame(record[member], id)));

/**
 * The records that an id stands for. Those without a member called so have it under any other name, such as "sku", before
 * all else that they say but their names. A mere number may be an amount: that one comes first, and the call names it alike.
 */
export function ownRecords([id, member]: Id, told: readonly JsonRecord[]): readonly JsonRecord[] {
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

/** The records that a call is about. Its other ids may stand for an owner or a project. */
export function recordsNamedBy(value: JsonRecord, told: readonly JsonRecord[]): JsonRecord[] {
  const plain = Object.entries(value).filter(([, one]) => typeof one !== 'object');
  const ids = idsIn(Object.fromEntries(plain));
  const ownIds = ids.filter(([, member]) => OWN_IDS.includes(member));
  return (ownIds.length > 0 ? ownIds : ids).flatMap((id) => ownRecords(id, told));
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

/** What apps have answered in words, such as a table, line by line. The same call, made again, tells how it stands. */
export function linesIn(transcript: Transcript): string[] {
  const texts = transcript.flatMap((entry) => {
    const { structuredContent = entry.result, text } = membersOf(entry.result);
    // Servers put a mere text into a record, under this name.
    const said = text ?? membersOf(structuredContent).result ?? structuredContent;
    const isText = typeof said === 'string' && !isErrorEntry(entry) && parseJson(said) === undefined;
    return isText ? [[providerCallKey(entry), said] as const] : [];
  });
  return [...new Set([...new Map(texts).values()].flatMap(linesOf))];
}

export const OWN_ID_LINE = new RegExp(String.raw`^\W*(?:[\w ]* )?${ID_WORD}\W+[\w.-]*\d[\w.-]*\W*$`, 'i');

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
export function lineOf([id, member]: Id, lines: readonly string[]): string {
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
