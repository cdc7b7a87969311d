/*
 * Builds a new record with the same names and changed values, leaving the given one alone.
 */
import type { JsonRecord } from '#shared/checks.ts';

export function mapMembers(
  record: JsonRecord,
  change: (value: unknown, name: string) => unknown,
): JsonRecord {
  return Object.fromEntries(Object.entries(record).map(([name, value]) => [name, change(value, name)]));
}
