/*
 * Checks percentages by metric name and returns them in a new object, or null when none were
 * given; everything else throws. Each entry is checked before the sum, which needs real numbers.
 */
import { isFilledText, isNumberWithin, isOneOf, isRecord } from '../checks.ts';

/** How much each metric counts for a score, in percent. */
export type ScoreWeights = Readonly<Record<string, number>>;

/**
 * These names already have a meaning on ordinary objects, so they can't serve as plain keys.
 */
const UNSAFE_NAMES = ['__proto__', 'constructor', 'prototype'];

export function validateScoreWeights(weights: unknown): ScoreWeights | null {
  if (weights === undefined || weights === null) return null;
  if (!isRecord(weights)) throw new Error('Score weights must map metric names to percentages.');
  const entries = Object.entries(weights);
  if (entries.length < 1 || entries.length > 12 || !entries.every(isWeight)) {
    throw new Error('Use 1 to 12 named score weights between 0 and 100.');
  }
  // Thirds and the like don't add up exactly.
  const total = entries.reduce((sum, [, weight]) => sum + weight, 0);
  // Three times 33.3333333 is off by 0.0000001 and passes; three times 33.3333 is off by 0.0001
  // and throws.
  if (Math.abs(total - 100) > 0.000001) throw new Error('Score weights must total 100%.');
  return Object.fromEntries(entries);
}

function isWeight(entry: [name: string, weight: unknown]): entry is [string, number] {
  const [name, weight] = entry;
  return isFilledText(name, 80) && !isOneOf(name, UNSAFE_NAMES) && isNumberWithin(weight, 0, 100);
}
