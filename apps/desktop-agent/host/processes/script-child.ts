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
 * For the host and its children, whose work comes in bursts: the room for new objects grows with each, up to 128 MB, and
 * is rarely given back.
 */
export const STEADY_YOUNG_SPACE = '--semi-space-growth-factor=1';

/** Fixed, or it grows with what was once freed. What compiling took would otherwise stay with the process for good. */
const GIVE_BACK_ABOVE_BYTES = 128 * 1024;

/** Runs a script of ours as a process of its own, with a message channel and a pipe on descriptor 4. */
export function startScript({ entry, folder, env, preload }: ScriptOptions): ChildProcess {
  // Stacks, and the record of a fatal failure, name the sources of a bundle.
  const options = ['--enable-source-maps', STEADY_YOUNG_SPACE, ...(preload ? ['--import', preload] : [])];
  const child = spawn(process.execPath, [...process.execArgv, ...options, entry], {
    cwd: folder,
    env: { ...env, MALLOC_TRIM_THRESHOLD_: String(GIVE_BACK_ABOVE_BYTES) },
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

/** Also true for a child that never began. */
export function hasEnded({ pid, exitCode, signalCode }: ChildProcess): boolean {
  return pid === undefined || exitCode !== null || signalCode !== null;
}
