import { expect, test } from 'vitest';

import { providerResultSummary } from './provider-result-summary.ts';

test('the words of an answer are taken, as many as fit', () => {
  const content = [
    { type: 'text', text: ' One ' },
    { type: 'image' },
    { type: 'text', text: ' ' },
    { type: 'text', text: 'two' },
  ];
  expect(providerResultSummary({ content })).toBe('One\n\ntwo');
  expect(providerResultSummary({ content: [{ type: 'text', text: 'x'.repeat(2000) }] })).toHaveLength(1000);
  expect(providerResultSummary(null)).toBe('');
});
