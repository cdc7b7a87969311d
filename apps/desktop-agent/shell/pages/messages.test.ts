import { expect, test } from 'vitest';
import { createPieceJoiner } from './messages.ts';

test('pieces are joined, but neither beyond the limit nor across documents', () => {
  const join = createPieceJoiner(6);
  const joined = (...pieces: [number, string][]) => pieces.map((piece) => join(...piece)).filter(Boolean);
  expect(joined([1, '+abc'], [1, '.def'])).toEqual(['abcdef']);
  expect(joined([1, '+abcd'], [1, '+efg'], [1, '+h'], [1, '.i'], [1, 'whole'])).toEqual(['whole']);
  expect(joined([1, '+abc'], [2, '+d'], [2, '.e'])).toEqual(['de']);
});
