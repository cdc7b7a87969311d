import { isRecord } from './checks.ts';

/** In which order the members of a record are written. */
export type MemberOrder = (names: readonly string[]) => string[];

/** Sorts names by UTF-16 code units. */
export const sortedNames: MemberOrder = (names) => names.toSorted();

/**
 * Names by UTF-16 code units, but those that are array indices stand first, by their number: the order that a
 * JavaScript object gives.
 */
export const sortedNamesAfterIndices: MemberOrder = (names) =>
  Object.keys(Object.fromEntries(names.toSorted().map((name) => [name, null])));

/**
 * The one text of JSON data, whatever the order in which its members arrived. Signatures are made over it, so
 * not a byte of it may ever change.
 */
export function canonicalJson(value: unknown, order: MemberOrder): string {
  if (Array.isArray(value)) return `[${value.map((item) => canonicalJson(item, order)).join(',')}]`;
  if (!isRecord(value)) return JSON.stringify(value);
  const members = order(Object.keys(value)).map(
    (name) => `${JSON.stringify(name)}:${canonicalJson(value[name], order)}`,
  );
  return `{${members.join(',')}}`;
}
