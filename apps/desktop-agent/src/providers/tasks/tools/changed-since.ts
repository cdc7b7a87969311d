// What came to a page, list or record, or went from it, since it was read for a change that takes its place.
import { isRecord, type JsonRecord, listOf, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { ProviderTranscriptEntry, Transcript } from '#shared/providers/plan.ts';
import { takesOnlyNew } from '#shared/providers/whole-record.ts';
import { recordsIn, recordsNamedBy } from './told-records.ts';

interface Call {
  readonly tool: { readonly name: string };
  readonly arguments: JsonRecord;
}

/** The lines by their words alone. */
type Lines = ReadonlyMap<string, string>;

export interface ChangedLine {
  readonly line: string;
  readonly isRemoved: boolean;
}

/** The last call that has told what another one takes the place of. */
export function readBehind(call: Call, transcript: Transcript): ProviderTranscriptEntry | undefined {
  if (takesOnlyNew(call.tool.name, call.arguments)) return undefined;
  return (
    transcript.findLast((read) => membersTold(call, read)) ??
    transcript.findLast((read) => isOfIt(call, read) && putsBack(call, read))
  );
}

/**
 * Whether a call takes the place of a list or text that only a call with an approval of its own could read again, so that
 * what comes to it meanwhile is lost.
 */
export function replacesUnchecked(call: Call, transcript: Transcript = []): boolean {
  const isLong = membersIn(call.arguments).some(
    ([, value]) => Array.isArray(value) || /\n/.test(textOf(value)),
  );
  const free = transcript.filter(({ approval }) => !approval);
  return isLong && !readBehind(call, free) && Boolean(readBehind(call, transcript));
}

/**
 * The lines that the app has now, and that neither what was read nor the call has, nor what the task itself has changed;
 * then those that it no longer has, and that the call would put back.
 */
export function changedSince(
  call: Call,
  read: ProviderTranscriptEntry,
  now: unknown,
  ownChanges: Transcript = [],
): ChangedLine[] {
  const members = membersTold(call, read);
  const membersNow = members && membersTold(call, { ...read, result: now });
  // Of a record that stands elsewhere by now, nothing is known.
  if (members && !membersNow) return [];
  const [before, after] = [linesIn(members ?? read.result), linesIn(membersNow ?? now)];
  const put = linesIn(call.arguments);
  const own = linesIn(ownChanges.map(({ arguments: args }) => args));
  const written = [...after].filter(([words]) => ![before, put, own].some((lines) => lines.has(words)));
  const removed = [...before].filter(([words]) => put.has(words) && !after.has(words));
  return [
    ...written.map(([, line]) => ({ line, isRemoved: false })),
    ...removed.map(([, line]) => ({ line, isRemoved: true })),
  ];
}

/** What a read has told under the names that a call gives anew, of the record that the call names. */
function membersTold(call: Call, read: ProviderTranscriptEntry): readonly unknown[] | undefined {
  const told = recordsIn([read]);
  const named = recordsNamedBy(call.arguments, told);
  const records = named.length > 0 ? named : isOfIt(call, read) ? told.slice(0, 1) : [];
  const asked = askedFor(read);
  const given = membersIn(call.arguments).filter(([, value]) => !asked.includes(String(value)));
  const members = records.flatMap((record) =>
    given.flatMap(([name]) => (Object.hasOwn(record, name) ? [record[name]] : [])),
  );
  return members.length > 0 ? members : undefined;
}

/** All arguments, also those that an app takes within "fields". */
const membersIn = (args: JsonRecord): [name: string, value: unknown][] =>
  Object.entries(args).flatMap(([name, value]) => (isRecord(value) ? membersIn(value) : [[name, value]]));

const askedFor = (read: ProviderTranscriptEntry) => Object.values(read.arguments ?? {}).map(String);

/** Whether a call names what a read has asked for, such as its path. */
function isOfIt({ arguments: args }: Call, read: ProviderTranscriptEntry): boolean {
  const asked = askedFor(read);
  return asked.length === 0 || Object.values(args).some((value) => asked.includes(String(value)));
}

function putsBack({ arguments: args }: Call, read: ProviderTranscriptEntry): boolean {
  const asked = askedFor(read);
  const given = Object.values(args).filter((value) => !asked.includes(String(value)));
  const before = linesIn(read.result);
  return [...linesIn(given).keys()].some((words) => before.has(words));
}

/** The lines of all texts in a value. */
function linesIn(value: unknown): Lines {
  const data = typeof value === 'string' ? (parseJson(value) ?? value) : value;
  if (typeof data === 'object' && data !== null) {
    return new Map((isRecord(data) ? Object.values(data) : listOf(data)).flatMap((one) => [...linesIn(one)]));
  }
  return new Map(
    String(value ?? '')
      .split(/\n+|<[^>]*>/)
      .map((line) => [(line.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).join(' '), line.trim()] as const)
      .filter(([words]) => words),
  );
}
