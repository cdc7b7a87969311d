/*
 * Tests the pure helpers around recorded workflows: what is told of an address, when a page counts
 * as changed, when the hosted planner is asked, and how a run's status maps to a to-do.
 */
import { expect, test } from 'vitest';

import {
  browserEvidenceChanged,
  recordedWorkflowAnalysisContext,
  recordedWorkflowRouteState,
  shouldTryBackendFallback,
  todoStatusForWorkflowRun,
} from './recorded-workflow.ts';

test('a recording is told by its routes, never by what its addresses hold', () => {
  const context = recordedWorkflowAnalysisContext({
    startUrl: 'https://shop.example/cart?b=secret&a=1&a=2#total',
    endUrl: 'nowhere',
    steps: [{ action: 'goto' }, { action: 'click' }, { action: 'goto' }],
  });
  // The repeated key appears once, the keys are sorted and no value is left. An address that
  // cannot be parsed gives null.
  expect(context).toEqual({
    startRoute: { path: '/cart', queryKeys: ['a', 'b'], hasFragment: true },
    endRoute: null,
    navigationCount: 2,
  });
  expect(recordedWorkflowRouteState('https://shop.example')?.path).toBe('/');
});

test('evidence changes with the address or the words', () => {
  // Runs of blanks and the line break at the end are condensed, so both texts read "Total 5".
  const before = { url: 'https://a.example/', visibleText: 'Total  5\n' };
  expect(browserEvidenceChanged(before, { ...before, visibleText: ' Total 5' })).toBe(false);
  expect(browserEvidenceChanged(before, { ...before, visibleText: 'Total 6' })).toBe(true);
  expect(browserEvidenceChanged(before, null)).toBe(true);
});

test('the hosted planner is asked only when steps are missing', () => {
  const execution = { ok: false, reason: 'workflow_recording_required' };
  expect(shouldTryBackendFallback({ execution, pendingTask: { action: 'user_steps' } })).toBe(true);
  expect(shouldTryBackendFallback({ execution, pendingTask: null })).toBe(false);
});

// A paused run has no entry in the map and falls back to running.
test.each([
  ['completed', 'done'],
  ['needs_approval', 'needs_input'],
  ['paused', 'running'],
])('the to-do of a run that is %s is %s', (status, expected) => {
  expect(todoStatusForWorkflowRun({ status })).toBe(expected);
});
