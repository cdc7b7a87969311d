/*
 * Checks that weights come back equal when they total 100 within a small tolerance, that null
 * means no weights, and that each refusal carries the message of the check that failed.
 */
import { expect, test } from 'vitest';

import { validateScoreWeights } from './score-weights.ts';

test('accepts weights that make up the whole', () => {
  for (const weights of [
    { a: 50, b: 50, c: 0 },
    { a: 33.3333333, b: 33.3333333, c: 33.3333334 },
  ]) {
    expect(validateScoreWeights(weights)).toEqual(weights);
  }
  expect(validateScoreWeights(null)).toBeNull();
});

const RANGE = 'Use 1 to 12 named score weights between 0 and 100.';

// Thirteen equal shares total about 100, so only their number is wrong; 101 and -1 total exactly
// 100, so only their range is.
test.each([
  [[100], 'Score weights must map metric names to percentages.'],
  [{}, RANGE],
  [Object.fromEntries(Array.from({ length: 13 }, (_, index) => [`m${index}`, 100 / 13])), RANGE],
  [{ a: '100' }, RANGE],
  [{ ' ': 100 }, RANGE],
  [{ constructor: 100 }, RANGE],
  [{ a: 101, b: -1 }, RANGE],
  [{ a: 50, b: 49 }, 'Score weights must total 100%.'],
])('refuses %j', (weights, message) => {
  expect(() => validateScoreWeights(weights)).toThrow(message);
});
