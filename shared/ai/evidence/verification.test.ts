import { expect, test } from 'vitest';

import { parseReply } from '../replies/replies.ts';
import { normalizeEvidenceVerification } from './verification.ts';

const check = { satisfied: true, requirement: 'Price', evidence_basis: 'Page', answer_support: '€5' };
const judge = (verdict: object) =>
  normalizeEvidenceVerification(
    parseReply('verifyTaskEvidenceWithAI', { data: { reason: 'Fine', ...verdict } }).data,
  );

test('a yes with every requirement met stays as it was said', () => {
  expect(judge({ satisfies_request: true, checks: [check] })).toMatchObject({
    satisfies_request: true,
    reason: 'Fine',
  });
  expect(judge({ satisfies_request: 'yes', checks: [check] }).satisfies_request).toBe(false);
});

test.each([
  [[]],
  [undefined],
  [[check, { ...check, answer_support: ' ' }]],
  [[{ ...check, satisfied: 'true' }]],
  [[check, null]],
])('a yes with the checks %j is none', (checks) => {
  expect(judge({ satisfies_request: true, checks })).toMatchObject({
    satisfies_request: false,
    reason: 'The answer did not pass every evidence-backed requirement check. Fine',
  });
});
