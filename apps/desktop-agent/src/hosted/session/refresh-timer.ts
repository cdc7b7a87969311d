import type { Schedule } from '#common/schedule.ts';
import { createEpoch } from '#shared/epoch.ts';

export interface RefreshTimer {
  /** Starts the clock of a new session. */
  start(ms: number): void;
  /** Waits longer after every failure and returns how long. */
  startAfterFailure(): number;
  stop(): void;
}

const SHORTEST_MS = 1000;
const LONGEST_MS = 2 ** 31 - 1;

/** Refreshes the session in time. `refresh` tells whether it failed in a way that another try may mend. */
export function createRefreshTimer(schedule: Schedule, refresh: () => Promise<boolean>): RefreshTimer {
  const settings = createEpoch();
  let cancel = () => {};
  let failures = 0;

  function set(ms: number): void {
    const isCurrent = settings.begin();
    cancel();
    cancel = schedule(
      async () => {
        if ((await refresh()) && isCurrent()) startAfterFailure();
      },
      Math.min(Math.max(ms, SHORTEST_MS), LONGEST_MS),
    );
  }

  function startAfterFailure(): number {
    failures++;
    const ms = 2 ** Math.min(failures, 8) * 1000;
    set(ms);
    return ms;
  }

  return Object.freeze({
    start(ms) {
      failures = 0;
      set(ms);
    },
    startAfterFailure,
    stop() {
      settings.begin();
      cancel();
    },
  } satisfies RefreshTimer);
}
