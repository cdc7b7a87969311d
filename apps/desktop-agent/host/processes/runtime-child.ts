import type { ChildProcess } from 'node:child_process';
import { pathToFileURL } from 'node:url';

import { runnable } from '#common/bundles.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { hostLog } from '../app/host-log.ts';
import { observeRuntimeExit, type RuntimeExit } from './observe-runtime-exit.ts';
import { appendStartupStderr, localRuntimeStartupError } from './runtime-startup-error.ts';
import { type ScriptOptions, startScript, stopChild } from './script-child.ts';

export interface RuntimeChild {
  readonly url: string;
  /** Undefined while it runs, and for good when it never began. */
  readonly exit: RuntimeExit | undefined;
  /** Aborted, with an error fit to show, when the child has ended or could not begin. */
  readonly gone: AbortSignal;
  stop(): Promise<void>;
}

const FATAL_FAILURE_DIAGNOSTICS = pathToFileURL(
  runnable(new URL('../../common/fatal-failure/start.ts', import.meta.url)),
).href;

export function startRuntimeChild(options: {
  readonly script: ScriptOptions;
  readonly port: number;
  /** How far the start has got. */
  readonly stage: () => string;
  /** Opens the message channel to it; returns how to let go of it. */
  readonly attach: (child: ChildProcess) => () => void;
}): RuntimeChild {
  const child = startScript({ ...options.script, preload: FATAL_FAILURE_DIAGNOSTICS });
  const letGo = options.attach(child);
  const gone = new AbortController();
  let exit: RuntimeExit | undefined;
  let stderr = '';

  child.stderr?.on('data', (chunk: string) => {
    stderr = appendStartupStderr(stderr, chunk);
  });
  child.on('error', (error) => {
    hostLog.error(`Could not start the local ${BRAND_NAME} server: ${error.message}`);
    gone.abort(error);
  });
  observeRuntimeExit(child, (observed) => {
    exit = observed;
    letGo();
    gone.abort(localRuntimeStartupError(BRAND_NAME, options.stage(), observed, stderr));
  });

  return Object.freeze({
    url: `http://127.0.0.1:${options.port}`,
    gone: gone.signal,
    get exit() {
      return exit;
    },
    stop() {
      letGo();
      return stopChild(child);
    },
  });
}
