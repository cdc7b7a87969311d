import { expect, test } from 'vitest';
import { automationAgain } from './automation-again.ts';

const failed = { ok: false, retryable: true };

test.each([
  ['try again', { state: 'interrupted' }, 'shop'],
  ['Please try it again.', failed, 'shop'],
  ['@Look at the shop', failed, 'shop'],
  ['Try again with two kettles', failed, ''],
  ['What does it cost?', { state: 'interrupted' }, ''],
  ['try again', { ok: false, retryable: false }, ''],
  ['try again', { ok: false, needsUserInput: true }, ''],
  ['try again', { ok: true }, ''],
])('"%s" after a replay that ended with %o runs "%s"', (message, end, workflowId) => {
  const currentExecution = { action: 'recorded_workflow_replay', workflowId: 'shop', ...end };
  const task = { currentExecution, currentTaskCommand: '@Look at the shop' };
  expect(automationAgain(task, message)).toEqual({ runId: '', workflowId });
});

test.each([
  ['try again', {}, 'run-1'],
  ['Haiku', {}, ''],
  ['try again', { outcomeUnknown: true }, ''],
])('"%s" after a run that failed with %o tries "%s" again', (message, failure, runId) => {
  const currentExecution = {
    action: 'composed_workflow',
    ok: false,
    reason: 'workflow_execution_failed',
    workflowId: 'haiku',
    workflowRunId: 'run-1',
    run: { failure },
  };
  const task = { currentExecution, currentTaskCommand: 'Haiku' };
  expect(automationAgain(task, message)).toEqual({ runId, workflowId: '' });
});
