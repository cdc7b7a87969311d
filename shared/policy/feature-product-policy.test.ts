import { expect, test } from 'vitest';

import { examplePolicy } from './example/example-policy.ts';
import { type FeaturePolicyKind, validateFeatureProductPolicy } from './feature-product-policy.ts';

test('names each accepted kind of file once', () => {
  const section = {
    ...examplePolicy().taskFeedback,
    contentTypes: ['image/png', 'text/csv', 'image/png'],
    note: 'x',
  };
  const policy = validateFeatureProductPolicy('taskFeedback', section);
  expect(policy.contentTypes).toEqual(['image/png', 'text/csv']);
  expect(policy).not.toHaveProperty('note');
});

test.each(['chromeImport', 'constructor'])('has no feature called %s', (name) => {
  const kind = name as FeaturePolicyKind;
  expect(() => validateFeatureProductPolicy(kind, {})).toThrow('Unknown product policy section.');
  expect(() => validateFeatureProductPolicy(kind, null)).toThrow(`Invalid ${name} policy.`);
});
