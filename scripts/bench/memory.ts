import { readdir, readFile } from 'node:fs/promises';

import type { Measurement, Subject } from '../measurement.ts';

export const measurements: readonly Measurement[] = [{ name: 'Memory after the start', measure: memory }];

export const ONLY_ON_LINUX = 'only measured on Linux';

/** The kernel counts time on the processor in hundredths of a second. */
const TICK_MS = 10;

async function memory({ application }: Subject): Promise<string> {
  if (process.platform !== 'linux') return ONLY_ON_LINUX;
  const { megabytes, processes } = await usageOf(application.processGroup);
  return `${megabytes} MB in ${processes} processes`;
}

/** What a group of processes uses, with the memory that they share counted once. */
export async function usageOf(group: number | undefined) {
  const pids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const own = (await Promise.all(pids.map((pid) => usageWithin(pid, group)))).flat();
  return {
    processes: own.length,
    megabytes: Math.round(own.reduce((total, { kilobytes }) => total + kilobytes, 0) / 1024),
    cpuMs: own.reduce((total, { ticks }) => total + ticks, 0) * TICK_MS,
  };
}

/** Nothing for a process of somebody else, or one that has just ended. */
async function usageWithin(pid: string, group: number | undefined) {
  try {
    const stat = await readFile(`/proc/${pid}/stat`, 'utf8');
    // The name before the last bracket may hold anything; the group is the third field after it.
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    if (Number(fields[2]) !== group) return [];
    const rollup = await readFile(`/proc/${pid}/smaps_rollup`, 'utf8');
    const kilobytes = Number(/^Pss:\s+(\d+)/m.exec(rollup)?.[1] ?? 0);
    // Its own time and that of its children that have ended, each for the program and for the kernel.
    return [{ kilobytes, ticks: fields.slice(11, 15).reduce((total, field) => total + Number(field), 0) }];
  } catch {
    return [];
  }
}
