import { type ChildProcess, spawn } from 'node:child_process';

export interface ScriptOptions {
  readonly entry: string;
  /** Where it runs. */
  readonly folder: string;
  readonly env: NodeJS.ProcessEnv;
  /** Module loaded before the entry. */
  readonly preload?: string;
}

/**
 * Settings by which the C library on Linux gives memory back, in bytes. Without limits of ours it raises its
 * own, and what compiling took for a moment stays with the process for good. Lower ones would slow down the
 * start. Nor does each thread need a store of its own.
 */
const GIVES_MEMORY_BACK = {
  MALLOC_ARENA_MAX: '1',
  MALLOC_TRIM_THRESHOLD_: String(2 * 1024 * 1024),
  MALLOC_MMAP_THRESHOLD_: String(4 * 1024 * 1024),
};

/** Runs a script of ours as a process of its own, with a message channel and a pipe on descriptor 4. */
export function startScript({ entry, folder, env, preload }: ScriptOptions): ChildProcess {
  // Stacks, and the record of a fatal failure, name the sources of a bundle.
  const options = [...process.execArgv, '--enable-source-maps', ...(preload ? ['--import', preload] : [])];
  const child = spawn(process.execPath, [...options, entry], {
    cwd: folder,
    env: { ...env, ...GIVES_MEMORY_BACK },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc', 'pipe'],
    // Bytes stay bytes on the message channel.
    serialization: 'advanced',
  });
  forward(child.stdout, console.debug);
  forward(child.stderr, console.error);
  return child;
}

function forward(stream: ChildProcess['stdout'], log: (line: string) => void): void {
  stream?.setEncoding('utf8').on('data', (chunk: string) => {
    const line = chunk.trim();
    if (line) log(line);
  });
}

/** Asks the child to end, and ends it when it does not listen. On a busy machine it takes seconds to write what it holds. */
export async function stopChild(child: ChildProcess, patienceMs = 10_000): Promise<void> {
  if (hasEnded(child)) return;
  const { promise, resolve } = Promise.withResolvers<void>();
  const timer = setTimeout(resolve, patienceMs);
  child.once('exit', () => resolve());
  child.kill('SIGINT');
  await promise;
  clearTimeout(timer);
  if (!hasEnded(child)) child.kill('SIGKILL');
}

/** Whether a child has ended, or never began. */
export function hasEnded({ pid, exitCode, signalCode }: ChildProcess): boolean {
  return pid === undefined || exitCode !== null || signalCode !== null;
}
