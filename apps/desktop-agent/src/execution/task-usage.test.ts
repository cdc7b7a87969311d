import { expect, onTestFinished, test, vi } from 'vitest';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { createBackgroundJobQueue } from './background-jobs.ts';
import { createTaskUsageRecorder } from './task-usage.ts';

test('a task is counted in the background, and a failed count is only mentioned', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  onTestFinished(() => warn.mockRestore());
  const jobs = createBackgroundJobQueue();
  const record = vi.fn().mockResolvedValueOnce({}).mockRejectedValueOnce(new Error('offline'));
  const usage = createTaskUsageRecorder(jobs, { record, recordBrowserOpen: async () => 3 });

  usage.recordAcceptedTask();
  usage.recordAcceptedTask();
  expect(record).not.toHaveBeenCalled();
  await jobs.drain();
  expect(record).toHaveBeenCalledTimes(2);
  expect(warn.mock.calls).toEqual([
    [`${BRAND_NAME} could not record task usage; the local count was retained: offline`],
  ]);
  expect(await usage.recordBrowserOpen()).toBe(3);
});
