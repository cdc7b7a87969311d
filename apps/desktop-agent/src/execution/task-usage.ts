import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { BackgroundJobQueue } from './background-jobs.ts';

export interface TaskUsageTracker<BrowserOpens> {
  record(): Promise<unknown>;
  recordBrowserOpen(): Promise<BrowserOpens>;
}

/** Counts what the user does without making anyone wait for the count. */
export function createTaskUsageRecorder<BrowserOpens>(
  jobs: Pick<BackgroundJobQueue, 'enqueue'>,
  tracker: TaskUsageTracker<BrowserOpens>,
) {
  function recordAcceptedTask(): void {
    jobs.enqueue(() =>
      tracker.record().catch((error) => {
        console.warn(
          `${BRAND_NAME} could not record task usage; the local count was retained: ${errorMessage(error)}`,
        );
      }),
    );
  }

  return Object.freeze({ recordAcceptedTask, recordBrowserOpen: () => tracker.recordBrowserOpen() });
}

export type TaskUsageRecorder = ReturnType<typeof createTaskUsageRecorder>;
