import { textOf } from '../checks.ts';

const FORM = /^(\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2})(?:\.(\d{1,3}))?Z$/;

/** A time in UTC in the one form it is stored in, to the millisecond. */
export function normalizeUtcTimestamp(value: unknown, label = 'Timestamp'): string {
  const text = textOf(value).trim();
  const parts = text.match(FORM);
  if (!parts) throw new Error(`${label} must be an ISO-8601 UTC timestamp ending in Z.`);
  const [, seconds, fraction = ''] = parts;
  const expected = `${seconds}.${fraction.padEnd(3, '0')}Z`;
  // A day that never was comes back as another one.
  const instant = new Date(expected);
  if (Number.isNaN(instant.getTime()) || instant.toISOString() !== expected) {
    throw new Error(`${label} must be a valid UTC timestamp.`);
  }
  return expected;
}

export function isUtcTimestamp(value: unknown): boolean {
  try {
    normalizeUtcTimestamp(value);
    return true;
  } catch {
    return false;
  }
}
