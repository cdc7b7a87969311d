import { expect, test } from 'vitest';

import { publicWorkflowPresentation, publicWorkflowSlug } from './public-workflow-presentation.ts';

test.each([
  ["Café’s “big” plan – don't panic!", 'cafes-big-plan-dont-panic'],
  ['ﬁrst №1', 'first-no1'],
  [undefined, ''],
  // Cut after the hyphen, which no link may end in.
  [`${'a'.repeat(119)} b`, 'a'.repeat(119)],
])('makes the slug of %j', (name, slug) => {
  expect(publicWorkflowSlug({ id: 'x', name })).toBe(slug);
});

test('knows one workflow under another name', () => {
  expect(
    publicWorkflowPresentation({ id: 'default.engineering-performance-report', name: 'Report' }),
  ).toEqual({ slug: 'jira-engineering-insights', name: 'Jira Engineering Insights' });
});
