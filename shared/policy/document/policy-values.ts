import { isRecord, type JsonRecord } from '../../checks.ts';

/** The bounds that most values of a policy document share. */

export function policyList(value: unknown, most = 100): unknown[] {
  if (!Array.isArray(value) || value.length > most) throw new Error('Invalid product policy list.');
  return value;
}

export function policyText(value: unknown, longest = 4_000): string {
  if (typeof value !== 'string' || value.length > longest) throw new Error('Invalid product policy text.');
  return value;
}

export function policyTexts(value: unknown, most = 100): string[] {
  return policyList(value, most).map((entry) => policyText(entry, 300));
}

export function policyRecord(value: unknown): JsonRecord {
  if (!isRecord(value)) throw new Error('Invalid product policy section.');
  return value;
}

/** Reads a member that may be left out. */
export function optional<Value>(
  record: JsonRecord,
  name: string,
  read: (value: unknown) => Value,
): Value | undefined {
  return record[name] === undefined ? undefined : read(record[name]);
}
