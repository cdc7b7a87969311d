import { trimmedText } from './package-values.ts';

type Version = readonly [major: number, minor: number, patch: number];

/** The oldest runtime that something needs, as its author wrote it. */
export function runtimeVersion(value: unknown): string {
  const text = trimmedText(value);
  if (!versionOf(text)) throw new Error('Skill package runtime compatibility is invalid.');
  return text;
}

/** Whether a runtime is at least as new as the minimum. A text without a version is compatible with nothing. */
export function runtimeIsCompatible(current: unknown, minimum: unknown): boolean {
  const ours = versionOf(current);
  const needed = versionOf(minimum);
  if (!ours || !needed) return false;
  const differing = ours.findIndex((number, place) => number !== needed[place]);
  return differing === -1 || ours[differing]! > needed[differing]!;
}

/** Anything may stand before the numbers, such as "desktop-"; a pre-release tag after them doesn't count. */
function versionOf(value: unknown): Version | null {
  const numbers = trimmedText(value).match(/(\d+)\.(\d+)\.(\d+)(?:-[a-z0-9.-]+)?$/i);
  return numbers && [Number(numbers[1]), Number(numbers[2]), Number(numbers[3])];
}
