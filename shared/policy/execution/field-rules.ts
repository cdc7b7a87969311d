import { hasRepeats, isFilledText, isRecord } from '../../checks.ts';

/** The rules that the fields of an execution policy share. Each failure names the field by its label. */

export function requireTextList(
  value: unknown,
  label: string,
  { mayBeEmpty = false } = {},
): asserts value is string[] {
  const filled = Array.isArray(value) && (mayBeEmpty || value.length > 0);
  if (!filled || !value.every((entry) => isFilledText(entry))) {
    throw new Error(`Execution policy ${label} must be a non-empty string array.`);
  }
  if (hasRepeats(value)) throw new Error(`Execution policy ${label} must not contain duplicates.`);
}

export function requireText(value: unknown, label: string): asserts value is string {
  if (!isFilledText(value)) throw new Error(`Execution policy ${label} is required.`);
}

/** Checks an address that a provider's tools or pages are reached by, and gives it as URLs are written. */
export function safeHttpsUrl(value: unknown, label: string): string {
  requireText(value, label);
  const url = new URL(value.trim());
  if (url.protocol !== 'https:' || !url.hostname || url.username || url.password) {
    throw new Error(`Execution policy ${label} must be a credential-free HTTPS URL.`);
  }
  return url.href;
}

/** A name that tool arguments and results can be read by without reaching into an object's own workings. */
export function isFieldName(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z_]\w*$/i.test(value) && !RESERVED_NAMES.has(value);
}

const RESERVED_NAMES = new Set(['__proto__', 'constructor', 'prototype']);

export function isFieldNameList(value: unknown, label: string): value is string[] {
  requireTextList(value, label);
  return value.every(isFieldName);
}

/** Where records stand inside a tool's result: field names joined by dots, or nothing for the result itself. */
export function areRecordPaths(
  value: unknown,
  { atMost = Number.POSITIVE_INFINITY, longest = Number.POSITIVE_INFINITY } = {},
): value is string[] {
  return (
    Array.isArray(value) &&
    value.length > 0 &&
    value.length <= atMost &&
    value.every((path) => isRecordPath(path) && path.length <= longest)
  );
}

function isRecordPath(value: unknown): value is string {
  return typeof value === 'string' && (value === '' || value.split('.').every(isFieldName));
}

export function requireRecord(value: unknown, message: string): asserts value is Record<string, unknown> {
  if (!isRecord(value)) throw new Error(message);
}
