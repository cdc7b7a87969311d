// What came to a page, list or record, or went from it, since it was read for a change that puts back all of it.
import { isRecord, type JsonRecord, listOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { ProviderTranscriptEntry } from '#shared/providers/plan.ts';

type Read = Pick<ProviderTranscriptEntry, 'arguments' | 'result'>;

/** The lines by their words alone. */
type Lines = ReadonlyMap<string, string>;

/** Whether a call puts back most of a text that was read, so that whatever came to it since would be lost. */
export const putsBack = (args: JsonRecord, read: Read): boolean => replaced(args, read).length > 0;

export interface ChangedLine {
  readonly line: string;
  readonly isRemoved: boolean;
}

/**
 * The lines that the app has now, and that neither what was read nor the call has; then those that it no longer has,
 * and that the call would put back.
 */
export function changedSince(args: JsonRecord, read: Read, now: unknown): ChangedLine[] {
  const texts = textsIn(now);
  return replaced(args, read).flatMap(({ place, before, put }) => {
    const text = texts.get(place);
    const after = linesOf(text ?? '');
    // A date or a count above the text changes by itself. The call doesn't put that back.
    const isPut = (line: string) => [...put.keys()].some((one) => likeness(line, one) > 0.5);
    const gone = [...before.keys()].filter((line) => !after.has(line) && !isPut(line));
    const written = [...after].filter(
      ([line]) => !before.has(line) && !put.has(line) && !gone.some((old) => likeness(old, line) >= 0.5),
    );
    // Of a text that stands elsewhere by now, nothing is known.
    const removed =
      text === undefined ? [] : [...before].filter(([line]) => put.has(line) && !after.has(line));
    return [
      ...written.map(([, line]) => ({ line, isRemoved: false })),
      ...removed.map(([, line]) => ({ line, isRemoved: true })),
    ];
  });
}

function replaced(args: JsonRecord, read: Read) {
  const given = [...textsIn(args).values()];
  const asked = Object.values(read.arguments ?? {}).map(String);
  const isOfIt = asked.length === 0 || Object.values(args).some((value) => asked.includes(String(value)));
  if (!isOfIt) return [];
  const written = given.filter((text) => !asked.includes(text)).map(linesOf);
  return [...textsIn(read.result)].flatMap(([place, text]) => {
    const before = linesOf(text);
    // Of all that there is, the title of the only page is no text that is put back.
    const put = written.find(
      (lines) => 2 * [...before.keys()].filter((line) => lines.has(line)).length > before.size,
    );
    return put && (asked.length > 0 || before.size > 1) ? [{ place, before, put }] : [];
  });
}

/** The texts in a value by where they stand. A list of plain values is one, with a line for each. */
function textsIn(value: unknown, place = ''): ReadonlyMap<string, string> {
  const data = typeof value === 'string' ? (parseJson(value) ?? value) : value;
  if (Array.isArray(data) && !data.some((one) => typeof one === 'object')) {
    return new Map([[place, data.join('\n')]]);
  }
  if (!isRecord(data) && !Array.isArray(data)) {
    return new Map(typeof value === 'string' ? [[place, value]] : []);
  }
  const members = Array.isArray(data) ? [...listOf(data).entries()] : Object.entries(data);
  return new Map(members.flatMap(([name, one]) => [...textsIn(one, `${place}/${name}`)]));
}

const linesOf = (text: string): Lines =>
  new Map(
    text
      .split(/\n+|<[^>]*>/)
      .map((line) => [(line.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).join(' '), line.trim()] as const)
      .filter(([words]) => words),
  );

/** How much of an earlier line's words another one has. */
function likeness(earlier: string, line: string): number {
  const words = earlier.split(' ');
  return words.filter((word) => line.split(' ').includes(word)).length / words.length;
}
