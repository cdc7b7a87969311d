import { expect, test } from 'vitest';

import { guideFor } from '../guides/guides.ts';
import { gatherMaterial } from './prompt.ts';
import { shorten } from './shorten.ts';

test('a page that is too long keeps its controls before its texts, and says that it is shortened', () => {
  const lines = Array.from({ length: 30 }, (_, number) => [
    `  - paragraph [ref=e${2 * number}]: ${'The kettle boils. '.repeat(20)}`,
    `  - link "Chapter ${number}" [ref=e${2 * number + 1}]:`,
    '    - /url: /chapters',
  ]);
  const context = { goal: 'Read on', snapshot: ['- main [ref=e99]:', ...lines.flat()].join('\n') };
  const facts = { kind: 'step', context };
  const guide = guideFor({ operation: 'browserMCPDecision', facts, signal: AbortSignal.abort() });
  const shorter = guide && shorten(gatherMaterial(guide, facts, undefined), 0.4);
  expect(shorter?.facts).toMatchObject({
    goal: 'Read on',
    snapshot: expect.stringContaining('link "Chapter 29" [ref=e59]'),
    snapshotTruncated: true,
  });
  expect(String(shorter?.facts.snapshot).length).toBeLessThan(context.snapshot.length * 0.4);
});

test.each([
  ['Which year did the line close?', 'The line closed in 1994.'],
  ['Who opened the bridges?', 'Ottilie Brandt was there to open the bridge.'],
])('of a long page stays what answers "%s", however the word is bent', (message, answer) => {
  const lines = Array.from({ length: 100 }, (_, number) => `In good years the line had ${number} trains.`);
  const facts = { message, pageEvidence: { visibleText: [...lines, answer, ...lines].join('\n') } };
  const guide = guideFor({ operation: 'answerAskPageWithAI', facts, signal: AbortSignal.abort() });
  const shorter = guide && shorten(gatherMaterial(guide, facts, undefined), 0.4);
  expect(JSON.stringify(shorter?.facts)).toContain(answer);
});
