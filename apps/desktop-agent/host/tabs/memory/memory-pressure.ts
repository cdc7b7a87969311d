import { execFile } from 'node:child_process';
import { readFile, statfs } from 'node:fs/promises';
import { freemem, totalmem } from 'node:os';
import { promisify } from 'node:util';

/** How short of memory the machine is. Only `moderate` and `critical` cost a tab its page. */
export type MemoryPressure = 'normal' | 'moderate' | 'critical' | 'unknown';

/** Sizes in KiB, but for the disk's. What a system doesn't tell is left out. */
export interface ResourcePressure {
  readonly level: MemoryPressure;
  readonly total?: number | undefined;
  readonly free?: number | undefined;
  readonly available?: number | undefined;
  readonly swapTotal?: number | undefined;
  readonly swapFree?: number | undefined;
  /** Of the volume that macOS swaps to. */
  readonly diskAvailableBytes?: number | undefined;
}

/** What is asked of the operating system. */
export interface MemorySystem {
  readonly platform: NodeJS.Platform;
  /** In bytes. */
  memory(): { readonly total: number; readonly free: number };
  readText(file: string): Promise<string>;
  sysctl(name: string): Promise<string>;
  volume(path: string): Promise<{ readonly bavail: number; readonly bsize: number }>;
}

const THIS_SYSTEM: MemorySystem = Object.freeze({
  platform: process.platform,
  memory: () => ({ total: totalmem(), free: freemem() }),
  readText: (file: string) => readFile(file, 'utf8'),
  sysctl: async (name: string) =>
    (await promisify(execFile)('/usr/sbin/sysctl', ['-n', name], { timeout: 1_000, maxBuffer: 1_024 }))
      .stdout,
  volume: (path: string) => statfs(path),
});

const KERNEL_LEVELS = new Map<string, MemoryPressure>([
  ['1', 'normal'],
  ['2', 'moderate'],
  ['4', 'critical'],
]);

/** How short the machine is of memory. Never fails: what cannot be read is `unknown`. */
export async function readResourcePressure(system: MemorySystem = THIS_SYSTEM): Promise<ResourcePressure> {
  if (system.platform === 'linux') return readLinux(system);
  const bytes = system.memory();
  const sizes = { total: bytes.total / 1_024, free: bytes.free / 1_024 };
  if (system.platform === 'darwin') return { ...sizes, ...(await readMacOs(system)) };
  return { ...sizes, level: system.platform === 'win32' ? levelOf(sizes.free, sizes.total) : 'unknown' };
}

async function readLinux({ readText }: MemorySystem): Promise<ResourcePressure> {
  const text = await readText('/proc/meminfo').catch(() => '');
  const size = (name: string) => numberIn(text, `^${name}:\\s+(\\d+) kB`);
  const total = size('MemTotal');
  const available = size('MemAvailable');
  return {
    level: levelOf(available, total),
    total,
    available,
    free: size('MemFree'),
    swapTotal: size('SwapTotal'),
    swapFree: size('SwapFree'),
  };
}

/**
 * How short a Mac is of memory. The figure for free memory says nothing there: it leaves out what is
 * compressed or can be had back. The kernel knows better.
 */
async function readMacOs({ sysctl, volume }: MemorySystem): Promise<ResourcePressure> {
  const [answer, swapping] = await Promise.all([
    sysctl('kern.memorystatus_vm_pressure_level').catch(() => ''),
    Promise.all([sysctl('vm.swapusage'), volume('/System/Volumes/VM')]).catch(() => undefined),
  ]);
  const level = KERNEL_LEVELS.get(answer.trim()) ?? 'unknown';
  if (!swapping) return { level };
  const [usage, { bavail, bsize }] = swapping;
  const size = (name: string) => numberIn(usage, `${name}\\s*=\\s*([\\d.]+)M`, 1_024);
  return { level, swapTotal: size('total'), swapFree: size('free'), diskAvailableBytes: bavail * bsize };
}

function numberIn(text: string, pattern: string, factor = 1): number | undefined {
  const digits = new RegExp(pattern, 'm').exec(text)?.[1];
  return digits === undefined ? undefined : Number(digits) * factor;
}

function levelOf(left = Number.NaN, total = Number.NaN): MemoryPressure {
  const share = left / total;
  if (!Number.isFinite(share) || total <= 0) return 'unknown';
  if (share < 0.05) return 'critical';
  return share < 0.1 ? 'moderate' : 'normal';
}
