/*
 * Checks through one small helper that a short proposal is stored unchanged, while one over 20,000
 * characters leaves only an unavailable marker.
 */
import { expect, test } from 'vitest';
import { historySafeResult } from './conversation.ts';

test('a proposal that is too long to be stored whole cannot be approved from the history', () => {
  const stored = (text: string) => historySafeResult({ execution: { approvalPreview: { text } } });
  expect(stored('Milk')).toEqual({ execution: { approvalPreview: { text: 'Milk' } } });
  expect(stored('a'.repeat(20_001))).toEqual({ execution: { approvalPreview: { unavailable: true } } });
});
