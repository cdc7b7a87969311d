// Tools that take a whole record, and may empty what a call doesn't give of it.
import { type JsonRecord, listOf, membersOf, textOf } from '../checks.ts';

/** What apps call the name of a record. */
export const NAMES = ['name', 'title', 'subject', 'summary', 'displayName', 'display_name', 'label'];

/** A member without anything in it, as JSON. */
export const EMPTY = ['""', '[]', '{}'];

/**
 * What a call leaves out of a whole record, with the defaults that its tool then may set, as JSON. A tool that changes a
 * record takes all of it when it can't do without the name. The defaults of another, such as an empty comment beside a new
 * status, replace nothing.
 */
export function defaultsLeftOut(
  inputSchema: unknown,
  args: JsonRecord,
): readonly (readonly [member: string, value: string])[] {
  const { required, properties } = membersOf(inputSchema);
  if (!listOf(required).some((member) => NAMES.includes(textOf(member)))) return [];
  return Object.entries(membersOf(properties))
    .map(([member, property]) => [member, JSON.stringify(membersOf(property).default ?? null)] as const)
    .filter(([member, value]) => value !== 'null' && !Object.hasOwn(args, member));
}
