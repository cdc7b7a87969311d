import { expect, test } from 'vitest';
import { brokenOffReplay } from './broken-off-replay.ts';

test.each([
  ['try again', 'interrupted', 'shop'],
  ['Please try it again.', 'interrupted', 'shop'],
  ['@Look at the shop', 'interrupted', 'shop'],
  ['Try again with two kettles', 'interrupted', ''],
  ['What does it cost?', 'interrupted', ''],
  ['try again', undefined, ''],
])('"%s" after a replay that is %s runs "%s"', (message, state, id) => {
  const currentExecution = { action: 'recorded_workflow_replay', workflowId: 'shop', state };
  expect(brokenOffReplay({ currentExecution, currentTaskCommand: '@Look at the shop' }, message)).toBe(id);
});
