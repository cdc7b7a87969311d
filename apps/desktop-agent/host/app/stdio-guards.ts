import type { Writable } from 'node:stream';

import { errorCode } from '#shared/coded-error.ts';

/** Which stream each method of the console ends up on. */
const CONSOLE_METHODS = {
  stdout: ['log', 'info', 'debug', 'dir', 'table'],
  stderr: ['warn', 'error', 'trace', 'assert'],
} as const;

/** The errors of a closed pipe and of a terminal that was closed. */
const READER_GONE: ReadonlySet<string> = new Set(['EPIPE', 'EIO']);

type Stream = Pick<Writable, 'on' | 'destroyed' | 'writableEnded'>;
type GuardedConsole = Partial<
  Record<(typeof CONSOLE_METHODS)['stdout' | 'stderr'][number], (...args: never[]) => void>
>;

/**
 * Keeps the application alive when its terminal or launcher goes away: what is printed after that is dropped. Real
 * stream errors still surface.
 */
export function installStdioGuards(
  options: { stdout?: Stream; stderr?: Stream; console?: GuardedConsole } = {},
): void {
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
      if (disconnected.has(stream) || stream.destroyed || stream.writableEnded) return;
      try {
        print.apply(target, args);
      } catch (error) {
        noteLoss(stream, error);
      }
    };
  }

  function noteLoss(stream: Stream, error: unknown): void {
    const code = errorCode(error);
    if (READER_GONE.has(code)) disconnected.add(stream);
    else if (code !== 'ERR_STREAM_DESTROYED' || !disconnected.has(stream)) throw error;
  }
}
