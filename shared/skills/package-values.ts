import { integerWithin } from '../checks.ts';

/**
 * The values that signed packages are made of. What is read here goes into the text that a signature covers, so
 * publishers normalise exactly like this too.
 */

export const SKILL_PACKAGE_SCHEMA_VERSION = 2;

/** The name of something, in lower case. */
export function identifier(value: unknown, label: string): string {
  const id = trimmedText(value).toLowerCase();
  if (!/^[a-z0-9][a-z0-9_.-]{0,159}$/.test(id)) throw invalid(label);
  return id;
}

export function boundedText(value: unknown, longest: number, label: string): string {
  const text = trimmedText(value);
  if (text === '' || text.length > longest) throw invalid(label);
  return text;
}

export function positiveInteger(value: unknown, label: string): number {
  return integerWithin(Number(value), 1, Number.MAX_SAFE_INTEGER, `${label} is invalid.`);
}

/** A time in UTC. Only the form that `toISOString` gives is one. */
export function utcTimestamp(value: unknown, label: string): string {
  const text = String(value);
  const time = Date.parse(text);
  if (Number.isNaN(time) || new Date(time).toISOString() !== text) throw invalid(label);
  return text;
}

/** Different identifiers, in the order in which they first occur. */
export function identifiers(value: unknown, most: number, label: string): string[] {
  return distinctItems(value, most, label, identifier);
}

/** Different texts, in the order in which they first occur. */
export function boundedTexts(value: unknown, most: number, longest: number, label: string): string[] {
  return distinctItems(value, most, label, (item, itemLabel) => boundedText(item, longest, itemLabel));
}

/** A text without the space around it. Everything empty says nothing: null, false and 0 as well as the empty text. */
export function trimmedText(value: unknown): string {
  return String(value || '').trim();
}

function distinctItems(
  value: unknown,
  most: number,
  label: string,
  read: (item: unknown, label: string) => string,
): string[] {
  const itemLabel = `Skill package ${label}`;
  if (!Array.isArray(value) || value.length > most) throw invalid(`${itemLabel} list`);
  return [...new Set(value.map((item) => read(item, itemLabel)))];
}

function invalid(label: string): Error {
  return new Error(`${label} is invalid.`);
}
