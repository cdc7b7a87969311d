import { textOf } from '../checks.ts';

/** The text with each run of white space as one blank, trimmed, and cut to a length. */
export function oneLine(value: unknown, longest?: number): string {
  return textOf(value).replace(/\s+/g, ' ').trim().slice(0, longest);
}
