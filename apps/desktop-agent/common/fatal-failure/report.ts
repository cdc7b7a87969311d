import { writeSync } from 'node:fs';
import { join } from 'node:path';

import { runtimeFailure } from './record.ts';

/** Begins the one line that a dying process writes. */
export const FATAL_FAILURE_PREFIX = 'ORVAN_RUNTIME_FATAL ';
/** A pipe of its own: what the process prints elsewhere is never mistaken for a record. */
export const FATAL_FAILURE_DESCRIPTOR = 4;

/**
 * Tells the host where this process failed. It still dies exactly as it would without; a failure in here is lost.
 * Returns how to stop watching.
 */
export function installRuntimeFailureDiagnostics({
  runtime = process as Pick<NodeJS.Process, 'on' | 'off'>,
  appRoot = join(import.meta.dirname, '../../../..'),
  write = writeSync as (descriptor: number, text: string) => unknown,
} = {}): () => void {
  let reported = false;

  function report(error: unknown, origin: string): void {
    if (reported) return;
    reported = true;
    try {
      const record = runtimeFailure(error, origin, appRoot);
      if (record) write(FATAL_FAILURE_DESCRIPTOR, `${FATAL_FAILURE_PREFIX}${JSON.stringify(record)}\n`);
    } catch {}
  }

  runtime.on('uncaughtExceptionMonitor', report);
  return () => void runtime.off('uncaughtExceptionMonitor', report);
}
