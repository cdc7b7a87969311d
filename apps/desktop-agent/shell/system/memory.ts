import { readFile } from 'node:fs/promises';
import { freemem, totalmem } from 'node:os';
import type { EngineAccess } from '../internals.ts';
import type { MemoryFigures, ProcessFigures } from '../types/index.ts';
import { runProgram } from './run-program.ts';

const KINDS: Partial<Record<string, ProcessFigures['kind']>> = { browser: 'engine', renderer: 'page' };

export async function readMemory(engine: EngineAccess): Promise<MemoryFigures> {
  const { processInfo } = await engine.connection.root.send('SystemInfo.getProcessInfo');
  const resident = await readResident(processInfo.map(({ id }) => id));
  const { user, system } = process.cpuUsage();
  const host: ProcessFigures = {
    pid: process.pid,
    kind: 'host',
    viewIds: [],
    residentBytes: process.memoryUsage.rss(),
    cpuMs: (user + system) / 1_000,
  };
  const others = processInfo.flatMap(({ id: pid, type, cpuTime }): readonly ProcessFigures[] => {
    const residentBytes = resident.get(pid);
    // It has ended meanwhile.
    if (residentBytes === undefined) return [];
    return [{ pid, kind: KINDS[type] ?? 'other', viewIds: [], residentBytes, cpuMs: cpuTime * 1_000 }];
  });
  return Object.freeze({ totalBytes: totalmem(), availableBytes: freemem(), processes: [host, ...others] });
}

async function readResident(pids: readonly number[]): Promise<ReadonlyMap<number, number>> {
  const sizes = process.platform === 'linux' ? await fromKernel(pids) : await fromProcessList(pids);
  return new Map(sizes.filter(([, size]) => size > 0));
}

function fromKernel(pids: readonly number[]): Promise<readonly (readonly [number, number])[]> {
  return Promise.all(
    pids.map(async (pid) => {
      const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '');
      return [pid, Number(/^VmRSS:\s+(\d+) kB$/m.exec(status)?.[1] ?? 0) * 1_024] as const;
    }),
  );
}

async function fromProcessList(pids: readonly number[]): Promise<readonly (readonly [number, number])[]> {
  const { output } = await runProgram('ps', ['-o', 'pid=,rss=', '-p', pids.join()]);
  return output.split('\n').map((line) => {
    const [pid = 0, kilobytes = 0] = line.trim().split(/\s+/).map(Number);
    return [pid, kilobytes * 1_024] as const;
  });
}
