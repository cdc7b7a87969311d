import { expect, test, vi } from 'vitest';

import type { PageParts } from '../../page-parts.ts';
import { recordSteps } from './teaching.ts';

test.each([
  ['once it has', true, 1],
  ['not where the page cannot be recorded', false, 0],
])('a recording is told to have started %s', async (_when, isRecordable, times) => {
  let workflowRecordingActive = false;
  const announce = vi.fn(() => expect(workflowRecordingActive).toBe(true));
  const page = {
    recording: { getRecordingState: () => ({ workflowRecordingActive }) },
    browser: {
      async startWorkflowRecordingFromCurrentPage() {
        await null;
        workflowRecordingActive = isRecordable;
      },
    },
  } as unknown as PageParts;
  await recordSteps(page, announce);
  expect(announce).toHaveBeenCalledTimes(times);
});
