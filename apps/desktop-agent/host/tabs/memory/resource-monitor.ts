import { scheduleQuietly } from '#common/schedule.ts';
import type { MemoryPressure, ResourcePressure } from './memory-pressure.ts';

const PASS_INTERVAL_MS = 15_000;
const SAMPLE_INTERVAL_MS = 60_000;

/** Watches the machine's memory, has tabs unloaded when it is short, and logs now and then what the application uses. */
export interface ResourceMonitor {
  /** The first pass is at once. */
  start(): void;
  stop(): void;
}

export function createResourceMonitor<Sample>(parts: {
  readonly readPressure: () => Promise<ResourcePressure>;
  /** Answers the ids of the tabs that it unloaded. */
  readonly reclaim: (pressure: MemoryPressure) => Promise<readonly string[]>;
  readonly sample: (pressure: ResourcePressure, reclaimed: readonly string[]) => Promise<Sample>;
  /** The folder of the active profile, whose log gets the samples. */
  readonly profileFolder: () => string;
  readonly record: (folder: string, sample: Sample) => Promise<unknown>;
}): ResourceMonitor {
  /** The monitor's present run, from a start to its stop. */
  let run: object | undefined;
  let cancelNextPass = () => {};
  let lastSample = { at: Number.NEGATIVE_INFINITY, level: 'unknown' };

  async function tick(own: object): Promise<void> {
    // Nothing that goes wrong here may disturb browsing.
    await pass(() => run === own).catch(() => {});
    if (run === own) cancelNextPass = scheduleQuietly(() => void tick(own), PASS_INTERVAL_MS);
  }

  async function pass(isRunning: () => boolean): Promise<void> {
    const folder = parts.profileFolder();
    const pressure = await parts.readPressure();
    if (!isRunning()) return;
    const { level } = pressure;
    const reclaimed = await parts.reclaim(level);
    const isDue = Date.now() - lastSample.at >= SAMPLE_INTERVAL_MS;
    if (!isRunning() || !(isDue || level !== lastSample.level || reclaimed.length > 0)) return;

    lastSample = { at: Date.now(), level };
    const sample = await parts.sample(pressure, reclaimed);
    if (isRunning() && parts.profileFolder() === folder) await parts.record(folder, sample);
  }

  return Object.freeze({
    start() {
      if (run) return;
      run = {};
      void tick(run);
    },
    stop() {
      run = undefined;
      cancelNextPass();
    },
  });
}
