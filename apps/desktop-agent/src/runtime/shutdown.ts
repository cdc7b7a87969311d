import type { BackgroundJobQueue } from '../execution/background-jobs.ts';
import type { BrowserRuntimes } from './browser-runtimes.ts';

/** Ends the runtime in order, once, within the time the host gives it. Nothing that fails on the way keeps it alive. */
export function createShutdown({
  stopServices,
  backgroundJobs,
  browser,
  exit,
}: {
  stopServices: () => void;
  backgroundJobs: Pick<BackgroundJobQueue, 'drain'>;
  browser: Pick<BrowserRuntimes, 'close'>;
  exit: (code: number) => void;
}): () => Promise<void> {
  let shutdownPromise: Promise<void> | undefined;

  return function shutdown() {
    shutdownPromise ??= run();
    return shutdownPromise;
  };

  async function run(): Promise<void> {
    try {
      stopServices();
      await backgroundJobs.drain({ timeoutMs: 1000 });
      await browser.close();
    } finally {
      exit(0);
    }
  }
}
