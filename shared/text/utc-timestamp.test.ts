import { expect, test } from 'vitest';

import { isUtcTimestamp, normalizeUtcTimestamp } from './utc-timestamp.ts';

test('times get their milliseconds', () => {
  expect(normalizeUtcTimestamp(' 2024-02-29T10:00:00Z ')).toBe('2024-02-29T10:00:00.000Z');
  expect(normalizeUtcTimestamp('2024-02-29T10:00:00.5Z')).toBe('2024-02-29T10:00:00.500Z');
});

test.each([
  '2024-02-29T10:00:00z',
  '2024-02-29T10:00:00+00:00',
  '2024-02-29T10:00:00.1234Z',
  '2024-02-30T10:00:00Z',
  '2024-02-29T24:00:00Z',
  '2024-02-29T23:59:60Z',
  null,
])('%s is no time', (value) => {
  expect(isUtcTimestamp(value)).toBe(false);
});

test('an error names what was wrong', () => {
  expect(() => normalizeUtcTimestamp('', 'Expiry')).toThrow(
    'Expiry must be an ISO-8601 UTC timestamp ending in Z.',
  );
  expect(() => normalizeUtcTimestamp('2024-02-30T10:00:00Z')).toThrow(
    'Timestamp must be a valid UTC timestamp.',
  );
});
