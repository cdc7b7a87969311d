import { expect, onTestFinished, test, vi } from 'vitest';

import { type MemoryPressure, type MemorySystem, readResourcePressure } from './memory-pressure.ts';
import { createResourceMonitor } from './resource-monitor.ts';

const refuse = () => Promise.reject(new Error('Refused.'));

const linux = (available: number): Partial<MemorySystem> => ({
  platform: 'linux',
  readText: async () =>
    `MemTotal:  1000 kB\nMemFree:  1 kB\nMemAvailable:  ${available} kB\nSwapFree: 7 kB\n`,
});

const macOs = (level: string): Partial<MemorySystem> => ({
  platform: 'darwin',
  sysctl: async (name) => (name === 'vm.swapusage' ? 'total = 2048.00M  used = 1.50M  free =0.50M' : level),
});

test.each<[Partial<MemorySystem>, object]>([
  [linux(40), { level: 'critical', available: 40, swapFree: 7 }],
  [linux(70), { level: 'moderate' }],
  [linux(100), { level: 'normal' }],
  [{ platform: 'linux' }, { level: 'unknown' }],
  [{ platform: 'win32' }, { level: 'critical' }],
  [{ platform: 'freebsd' }, { level: 'unknown' }],
  [macOs('1\n'), { level: 'normal' }],
  [macOs('3\n'), { level: 'unknown' }],
  [
    { ...macOs('4\n'), volume: async () => ({ bavail: 3, bsize: 4_096 }) },
    { level: 'critical', swapTotal: 2_097_152, swapFree: 512, diskAvailableBytes: 12_288 },
  ],
])('memory pressure, case %#', async (system, expected) => {
  const nearlyFull = {
    memory: () => ({ total: 1e9, free: 1e6 }),
    readText: refuse,
    sysctl: refuse,
    volume: refuse,
  };
  expect(await readResourcePressure({ platform: 'aix', ...nearlyFull, ...system })).toMatchObject(expected);
});

test('a sample is logged each minute and when something happens, and only for its own profile', async () => {
  vi.useFakeTimers({ now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  const world = { level: 'normal' as MemoryPressure, folder: 'first' };
  const logged: string[] = [];
  const reclaim = vi.fn(async (): Promise<string[]> => []);
  const monitor = createResourceMonitor({
    readPressure: async () => ({ level: world.level }),
    reclaim,
    sample: async ({ level }, reclaimed) => [Date.now() / 1_000, level, ...reclaimed].join(' '),
    profileFolder: () => world.folder,
    record: async (_, sample) => logged.push(sample),
  });
  const nextPass = () => vi.advanceTimersByTimeAsync(15_000);

  monitor.start();
  monitor.start();
  await vi.advanceTimersByTimeAsync(60_000);
  world.level = 'moderate';
  await nextPass();
  reclaim.mockImplementationOnce(refuse).mockResolvedValueOnce(['a', 'b']);
  await nextPass();
  await nextPass();
  reclaim.mockImplementationOnce(async () => {
    world.folder = 'second';
    monitor.stop();
    return ['c'];
  });
  await nextPass();
  expect(logged).toEqual(['0 normal', '60 normal', '75 moderate', '105 moderate a b']);
  expect(vi.getTimerCount()).toBe(0);
});
