import type { Writable } from 'node:stream';

import { errorCode } from '#shared/coded-error.ts';

/** Which stream each method of the console ends up on. */
const CONSOLE_METHODS = {
  stdout: ['log', 'info', 'debug', 'dir', 'table'],
  stderr: ['warn', 'error', 'trace', 'assert'],
} as const;

/** A closed pipe, and a terminal that was closed. */
const READER_GONE: ReadonlySet<string> = new Set(['EPIPE', 'EIO']);

export interface StdioGuards {
  /** False when nobody reads the stream any more and nothing was written. */
  writeStdout(data: string | Uint8Array): boolean;
  writeStderr(data: string | Uint8Array): boolean;
}

type Stream = Pick<Writable, 'on' | 'write' | 'destroyed' | 'writableEnded'>;
type GuardedConsole = Partial<
  Record<(typeof CONSOLE_METHODS)['stdout' | 'stderr'][number], (...args: never[]) => void>
>;

/**
 * A terminal or launcher that goes away must not take the application with it: what is printed after that is
 * dropped. Real stream errors still surface.
 */
export function installStdioGuards(
  options: { stdout?: Stream; stderr?: Stream; console?: GuardedConsole } = {},
): StdioGuards {
  const { stdout = process.stdout, stderr = process.stderr } = options;
  const target: GuardedConsole = options.console ?? console;
  const disconnected = new Set<Stream>();

  for (const stream of new Set([stdout, stderr])) {
    stream.on('error', (error) => noteLoss(stream, error));
  }
  for (const [name, stream] of [
    ['stdout', stdout],
    ['stderr', stderr],
  ] as const) {
    for (const method of CONSOLE_METHODS[name]) guardMethod(method, stream);
  }

  function guardMethod(method: keyof GuardedConsole, stream: Stream): void {
    const print = target[method];
    if (!print) return;
    target[method] = (...args: never[]) => {
      attempt(stream, () => print.apply(target, args));
    };
  }

  function attempt<Result>(stream: Stream, write: () => Result): Result | false {
    if (disconnected.has(stream) || stream.destroyed || stream.writableEnded) return false;
    try {
      return write();
    } catch (error) {
      noteLoss(stream, error);
      return false;
    }
  }

  function noteLoss(stream: Stream, error: unknown): void {
    const code = errorCode(error);
    if (READER_GONE.has(code)) disconnected.add(stream);
    else if (code !== 'ERR_STREAM_DESTROYED' || !disconnected.has(stream)) throw error;
  }

  return Object.freeze({
    writeStdout: (data: string | Uint8Array) => attempt(stdout, () => stdout.write(data)),
    writeStderr: (data: string | Uint8Array) => attempt(stderr, () => stderr.write(data)),
  });
}
