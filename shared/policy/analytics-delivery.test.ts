/*
 * Checks that a counted operation gives its own result or the fixed failure value, and that
 * nothing it throws reaches the caller.
 */
import { expect, test, vi } from 'vitest';

import { safeAnalyticsCall } from './analytics-delivery.ts';

const failure = { tracked: false, reason: 'analytics_error' };

test('never lets counting get in the way of work', async () => {
  const log = vi.fn();
  const broken = new Error('offline');
  const throws = () => {
    throw broken;
  };
  await expect(safeAnalyticsCall(() => ({ tracked: true }), log)).resolves.toEqual({ tracked: true });
  await expect(safeAnalyticsCall(throws, log)).resolves.toEqual(failure);
  await expect(safeAnalyticsCall(() => Promise.reject(broken), log)).resolves.toEqual(failure);
  await expect(safeAnalyticsCall(throws, throws)).resolves.toEqual(failure);
  // An immediate throw is logged as a general error, a rejection as the error itself.
  expect(log.mock.calls).toEqual([[new Error('Analytics operation failed before it started.')], [broken]]);
});
