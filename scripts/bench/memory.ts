import { readdir, readFile } from 'node:fs/promises';

import type { Measurement, Subject } from '../measurement.ts';

export const measurements: readonly Measurement[] = [{ name: 'Memory after the start', measure: memory }];

/** All processes of the application, with what they share counted once. */
async function memory({ application }: Subject): Promise<string> {
  if (process.platform !== 'linux') return 'only measured on Linux';
  const pids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const sizes = await Promise.all(pids.map((pid) => sizeWithin(pid, application.processGroup)));
  const own = sizes.filter((size) => size !== undefined);
  const kilobytes = own.reduce((total, size) => total + size, 0);
  return `${Math.round(kilobytes / 1024)} MB in ${own.length} processes`;
}

/** In kilobytes; undefined for a process of somebody else, or one that has just ended. */
async function sizeWithin(pid: string, group: number | undefined): Promise<number | undefined> {
  try {
    const stat = await readFile(`/proc/${pid}/stat`, 'utf8');
    // The name before the last bracket may hold anything; the group is the third field after it.
    const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
    if (Number(fields[2]) !== group) return undefined;
    const rollup = await readFile(`/proc/${pid}/smaps_rollup`, 'utf8');
    return Number(/^Pss:\s+(\d+)/m.exec(rollup)?.[1] ?? 0);
  } catch {
    return undefined;
  }
}
