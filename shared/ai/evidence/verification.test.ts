import { expect, test } from 'vitest';

import { normalizeEvidenceVerification } from './verification.ts';

const check = { satisfied: true, requirement: 'Price', evidence_basis: 'Page', answer_support: '€5' };
const verdict = { satisfies_request: true, reason: 'Fine', checks: [check], model: 'x' };

test('a yes with every requirement met stays as it was said', () => {
  expect(normalizeEvidenceVerification(verdict)).toEqual(verdict);
  expect(normalizeEvidenceVerification({ ...verdict, satisfies_request: 'yes' }).satisfies_request).toBe(
    false,
  );
});

test.each([
  [[]],
  [undefined],
  [[check, { ...check, answer_support: ' ' }]],
  [[{ ...check, satisfied: 'true' }]],
  [[check, null]],
])('a yes with the checks %j is none', (checks) => {
  expect(normalizeEvidenceVerification({ ...verdict, checks })).toEqual({
    ...verdict,
    checks,
    satisfies_request: false,
    reason: 'The answer did not pass every evidence-backed requirement check. Fine',
  });
});
