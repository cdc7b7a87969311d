import { isIntegerWithin, type LimitsOf, limitsWithin, listOf } from '../checks.ts';

const CEILINGS = { items: 8, itemChars: 120, textChars: 1_800 } as const;

/** The most role or location entries, the longest entry, and the longest preference in free text. */
export type PreferenceLimits = LimitsOf<typeof CEILINGS>;

export function validatePreferenceLimits(value: unknown): PreferenceLimits {
  return limitsWithin(CEILINGS, value, 'Invalid preference limit.');
}

/** Roles or places as the user gave them, tidied and each once. */
export function normalizePreferenceItems(
  value: unknown,
  limits: PreferenceLimits,
  most: number = limits.items,
): string[] {
  const distinct = new Map<string, string>();
  for (const entry of typeof value === 'string' ? [value] : listOf(value)) {
    const item = String(entry || '')
      .trim()
      .replace(/\s+/g, ' ')
      .slice(0, limits.itemChars);
    const identity = item.toLowerCase();
    if (item && !distinct.has(identity)) distinct.set(identity, item);
  }
  const count = isIntegerWithin(most, 1, limits.items) ? most : limits.items;
  return [...distinct.values()].slice(0, count);
}
