import { createSingleFlight } from '#shared/single-flight.ts';
import type { ProcessServices } from './services.ts';

/** Ends the runtime in order when it is told to, or when nobody is left to tell it. */
export function installShutdown(
  { host, backgroundJobs, browser }: ProcessServices,
  profile: { stop(): void },
): void {
  const shutdown = createSingleFlight(run);

  // A terminal that is closed tells everything that runs in it, not the host alone.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, shutdown);
  // The host crashed. It will start another runtime, and two must not write the same profile.
  host.onDisconnect(shutdown);

  /**
   * Ends the runtime within the time the host gives it; nothing that fails on the way keeps the process
   * alive.
   */
  async function run(): Promise<void> {
    try {
      profile.stop();
      await backgroundJobs.drain({ timeoutMs: 1000 });
      await browser.close();
    } finally {
      process.exit(0);
    }
  }
}
