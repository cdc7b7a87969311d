import { textOf } from '#shared/checks.ts';

/** A stored time in its ISO form. Null for what is none. */
export function isoTime(value: unknown): string | null {
  const time = Date.parse(textOf(value));
  return Number.isNaN(time) ? null : new Date(time).toISOString();
}
