/*
 * Checks which feedback on an earlier attempt a planner may be given. Each validator meets values
 * it takes and near misses that differ in one member, one character or one item.
 */
import { expect, test } from 'vitest';

import {
  validateApiPlanningFeedback,
  validateBrowserPlanningContext,
  validateProviderPlanningFeedback,
} from './planning-feedback.ts';

/**
 * `index` counts from 1 up to `total`, which may be 1000 at most. Hence 0 fails, and so does 3 of
 * 2.
 */
const research = { kind: 'research_question', question: 'Who?', index: 1, total: 2 };
const duplicate = { kind: 'duplicate_call', resultRef: 'r1', evidenceTool: 'search' };
const budget = { kind: 'request_budget_exceeded', error: 'Too many', maxRequests: 20, attemptedRequests: 21 };

// Limits are tried from both sides where it is cheap: 32,768 characters pass and one more fails.
// The kind 'toString' must not be found through the prototype of an object.
test.each([
  [validateBrowserPlanningContext, null, true],
  [validateBrowserPlanningContext, research, true],
  [validateBrowserPlanningContext, { ...research, index: 0 }, false],
  [validateBrowserPlanningContext, { ...research, index: 3 }, false],
  [validateBrowserPlanningContext, { ...research, total: 1001 }, false],
  [validateBrowserPlanningContext, { kind: 'approved_continuation', leave: 'all' }, false],
  [validateBrowserPlanningContext, { kind: 'toString' }, false],
  [validateBrowserPlanningContext, 'Try again', false],
  [validateProviderPlanningFeedback, duplicate, true],
  [validateProviderPlanningFeedback, { ...duplicate, extra: 1 }, false],
  [validateProviderPlanningFeedback, { kind: 'duplicate_call', resultRef: 'r1' }, false],
  [validateProviderPlanningFeedback, 'x'.repeat(32_768), true],
  [validateProviderPlanningFeedback, 'x'.repeat(32_769), false],
  [
    validateProviderPlanningFeedback,
    { kind: 'premature_block', untriedReadTools: Array(82).fill('a') },
    false,
  ],
  [validateApiPlanningFeedback, budget, true],
  [validateApiPlanningFeedback, { ...budget, error: undefined }, false],
])('%o takes %j: %s', (validate, value, expected) => {
  expect(validate(value)).toBe(expected);
});
