import { expect, test } from 'vitest';

import { browserActionTrace } from './browser-action-trace.ts';
import { browserTaskProgress } from './browser-progress.ts';

test.each([
  [
    { stage: 'fill', completed: 2, total: 3, page: 'secret' },
    { stage: 'fill', completed: 2, total: 3 },
  ],
  [
    { stage: 'plan', completed: 5, total: 3 },
    { stage: 'plan', total: 3 },
  ],
  [
    { stage: 'plan', completed: 5, step: -1, updatedAt: 1.5 },
    { stage: 'plan', completed: 5 },
  ],
  [{ stage: 'toString' }, null],
  [null, null],
])('of %j this is shown: %j', (value, expected) => {
  expect(browserTaskProgress(value)).toEqual(expected);
});

test('a trace keeps the last actions and nothing that could be run', () => {
  const action = { tool: 'click', description: 'x'.repeat(600), durationMs: -20, arguments: { ref: 'e1' } };
  const trace = browserActionTrace([...Array(99).fill({ tool: 'type', durationMs: '5' }), action]);
  expect(trace).toHaveLength(80);
  expect([trace[0], trace.at(-1)]).toEqual([
    { tool: 'type' },
    { tool: 'click', description: 'x'.repeat(500), durationMs: 0 },
  ]);
  expect(browserActionTrace([{ tool: '' }, { tool: 1 }, null])).toEqual([]);
  expect(browserActionTrace('click')).toEqual([]);
});
