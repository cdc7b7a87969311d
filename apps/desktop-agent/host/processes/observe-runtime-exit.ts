import type { ChildProcess } from 'node:child_process';
import type { Readable } from 'node:stream';

import { type FatalFailure, normalizeRuntimeFailure } from '#common/fatal-failure/record.ts';
import { FATAL_FAILURE_DESCRIPTOR, FATAL_FAILURE_PREFIX } from '#common/fatal-failure/report.ts';
import { scheduleQuietly } from '#common/schedule.ts';

export interface RuntimeExit {
  readonly code: number | null;
  readonly signal: NodeJS.Signals | null;
  readonly failure: FatalFailure | null;
}

const MAXIMUM_LINE_LENGTH = 4096;

/** Calls back once when the child has ended, with what it could tell of its own death. */
export function observeRuntimeExit(
  child: ChildProcess,
  onExit: (exit: RuntimeExit) => void,
  { drainTimeoutMs = 250 } = {},
): void {
  const pipe = child.stdio[FATAL_FAILURE_DESCRIPTOR] as Readable | null | undefined;
  const reader = createRecordReader();
  pipe?.setEncoding('utf8');
  pipe?.on('data', reader.read);
  pipe?.on('error', () => {});

  child.once('exit', (code, signal) => {
    // A process that the child started may hold the pipe open for as long as it likes.
    const cancel = scheduleQuietly(finish, drainTimeoutMs);
    child.once('close', finish);

    function finish() {
      cancel();
      child.off('close', finish);
      pipe?.off('data', reader.read);
      pipe?.destroy();
      onExit({ code, signal, failure: reader.failure });
    }
  });
}

/** Takes the first sound record out of a stream that anything in the child may have written to. */
function createRecordReader() {
  let line = '';
  let overflown = false;
  let failure: FatalFailure | null = null;

  function read(chunk: string): void {
    for (const piece of chunk.split(/(?<=\n)/)) {
      if (!overflown) line += piece;
      overflown ||= line.length > MAXIMUM_LINE_LENGTH;
      if (!piece.endsWith('\n')) continue;
      if (!overflown) failure ??= recordIn(line);
      line = '';
      overflown = false;
    }
  }

  return {
    read,
    get failure() {
      return failure;
    },
  };
}

function recordIn(line: string): FatalFailure | null {
  if (!line.startsWith(FATAL_FAILURE_PREFIX)) return null;
  try {
    return normalizeRuntimeFailure(JSON.parse(line.slice(FATAL_FAILURE_PREFIX.length)));
  } catch {
    return null;
  }
}
