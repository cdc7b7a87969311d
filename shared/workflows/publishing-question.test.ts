import { expect, test } from 'vitest';

import { publishingQuestion } from './publishing-question.ts';

test('whoever publishes an automation sees the names that are in it, also those that they only chose', () => {
  const { reviewSections } = publishingQuestion({
    steps: [
      { action: 'fill', label: 'Reason', value: 'Family visit', pageUrl: 'about:srcdoc' },
      { action: 'fill', label: 'Number', value: '4021 7788 1203 4455' },
      { action: 'click', role: 'option', label: 'Max Gold', pageUrl: 'https://a.test/people/7' },
      { action: 'click', label: 'Remind', scope: { role: 'row', label: 'Chen Wei chen@x.test' } },
      { action: 'click', label: 'Call', beside: { look: 'Call', words: 'Ada Stone', place: 0, among: 1 } },
    ],
  });
  const told = JSON.stringify(reviewSections);
  for (const name of ['Family visit', 'Max Gold', 'chen@x.test', 'Ada Stone', '/people/7'])
    expect(told).toContain(name);
  expect(told).not.toContain('about:');
  // It may be a card's, and is never kept.
  expect(told).not.toContain('4021');
});
