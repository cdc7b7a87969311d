import { randomBytes } from 'node:crypto';
import { mkdir } from 'node:fs/promises';

import { findFreePort } from '#common/network/free-port.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { RuntimeStartupSnapshot } from '#shared/processes/startup.ts';
import { hostLog } from '../app/host-log.ts';
import { handleUnexpectedLocalRuntimeExit, type LifecycleDiagnostics } from '../app/lifecycle-diagnostics.ts';
import { type RuntimeChild, startRuntimeChild } from './runtime-child.ts';
import { createRuntimeLink, type RuntimeLink } from './runtime-link.ts';
import { readRuntimeStatus, waitForRuntimeReady } from './runtime-readiness.ts';
import { shouldRetryLocalRuntimeStartup } from './runtime-startup-error.ts';
import { pause, waitForLocalServer } from './wait-for-local-server.ts';

/** The process that does the agent's work: started, watched, replaced when it dies, stopped. */
export interface LocalRuntime {
  readonly link: RuntimeLink;
  /** Address of the newest runtime that answered; undefined before the first one did. */
  readonly appUrl: string | undefined;
  /** How far the last start got. */
  readonly localRuntimeStartupStage: string;
  /** From the beginning of a start until the runtime is stopped. */
  readonly serving: boolean;
  /** Settles when the runtime listens; its profile may not be open yet. */
  startLocalServer(): Promise<string>;
  /**
   * Settles when the runtime that was started last is ready for work. One that dies on the way is replaced once;
   * fails when that did not help, and when the runtime is stopped.
   */
  waitUntilReady(): Promise<void>;
  stopServer(): Promise<void>;
  /** Settles with the exit of a runtime that can't be asked any more. It comes a moment after the end of its channel. */
  readonly ending: Promise<void> | undefined;
  /** A runtime that had been ready has died. */
  onCrash(listener: () => void): void;
}

export interface LocalRuntimeOptions {
  readonly entry: string;
  /** Where it runs. */
  readonly folder: string;
  readonly dataFolder: string;
  /** What the runtime is told, put together afresh for every start. */
  readonly environment: (start: RuntimeStart) => NodeJS.ProcessEnv | Promise<NodeJS.ProcessEnv>;
  readonly startupTimeoutMs: number;
  readonly quitting: () => boolean;
  readonly diagnostics: Pick<LifecycleDiagnostics, 'captureStartupFailure' | 'captureLocalRuntimeFailure'>;
}

/** One start of the runtime. */
export interface RuntimeStart {
  readonly port: number;
  readonly sessionToken: string;
}

const STAGE = /^[a-z][a-z0-9_]{0,59}$/;

export function createLocalRuntime(options: LocalRuntimeOptions): LocalRuntime {
  const { entry, folder, startupTimeoutMs, quitting, diagnostics } = options;
  const { link, attach } = createRuntimeLink();
  const crashListeners: (() => void)[] = [];
  let stage = 'not_started';
  let appUrl: string | undefined;
  let child: RuntimeChild | undefined;
  /** The present run of the runtime, aborted when that is stopped: whoever waits for it gives up. */
  let run: AbortController | undefined;
  let starting: Promise<string> | undefined;
  let ready: Promise<void> | undefined;
  let news = Promise.withResolvers<void>();

  link.onMessage((message) => {
    if (message.type !== 'orvan-runtime:startup-stage') return;
    const reported = String(message.stage ?? '').trim();
    if (STAGE.test(reported)) stage = reported;
    news.resolve();
  });

  /**
   * Waits until the runtime tells something, or the time is over. One that gets on says so, and the person
   * need not wait for the next time we would look.
   */
  async function waitForNews(ms: number, signal?: AbortSignal): Promise<void> {
    await Promise.race([pause(ms, signal), news.promise]);
    news = Promise.withResolvers();
  }

  function startLocalServer(): Promise<string> {
    starting ??= begin().finally(() => {
      starting = undefined;
    });
    return starting;
  }

  async function begin(): Promise<string> {
    // One that never answered may still be there.
    const leftoverGone = stopServer();
    run = new AbortController();
    const { signal } = run;
    await leftoverGone;
    const healthy = await startHealthy(signal);
    ready = becomeReady(healthy, signal);
    ready.catch(() => {});
    return healthy.url;
  }

  async function stopServer(): Promise<void> {
    run?.abort(new Error('The local runtime was stopped.'));
    run = undefined;
    const last = child;
    child = undefined;
    await last?.stop();
  }

  /** Settles when the runtime answers its health check. */
  async function startHealthy(signal: AbortSignal, attempt = 0): Promise<RuntimeChild> {
    const startedAt = performance.now();
    const started = await launch(signal);
    const { url } = started;
    hostLog.detail(`Waiting for local runtime at ${url} (${process.platform}, ${startupTimeoutMs} ms)`);
    try {
      await waitForLocalServer(url, {
        timeoutMs: startupTimeoutMs,
        errorMessage: `${BRAND_NAME}'s local runtime did not start in time.`,
        signal: AbortSignal.any([signal, started.gone]),
        wait: waitForNews,
      });
      appUrl = url;
      return started;
    } catch (error) {
      signal.throwIfAborted();
      if (shouldRetryLocalRuntimeStartup(attempt, started.exit, quitting())) {
        hostLog.detail('Local runtime exited during startup; retrying once with a fresh port.');
        return startHealthy(signal, attempt + 1);
      }
      const elapsedMs = Math.round(performance.now() - startedAt);
      hostLog.detail(`Local runtime failed to start after ${elapsedMs} ms at ${url} (${process.platform})`);
      throw captureStartupFailure(error, started);
    }
  }

  async function launch(signal: AbortSignal): Promise<RuntimeChild> {
    await mkdir(options.dataFolder, { recursive: true });
    const port = await findFreePort();
    signal.throwIfAborted();
    stage = 'forking';
    const sessionToken = randomBytes(32).toString('base64url');
    const env = await options.environment({ port, sessionToken });
    signal.throwIfAborted();
    child = startRuntimeChild({ script: { entry, folder, env }, port, stage: () => stage, attach });
    return child;
  }

  /** Follows the runtime from the health check until it is ready, and on until it dies. */
  async function becomeReady(current: RuntimeChild, signal: AbortSignal, replacement = false): Promise<void> {
    try {
      await waitForRuntimeReady({
        readStatus: () => readRuntimeStatus(current.url),
        onStatus: logStatus,
        wait: waitForNews,
        signal: AbortSignal.any([signal, current.gone]),
      });
    } catch (error) {
      signal.throwIfAborted();
      if (!reportExit(current) || replacement) throw error;
      return becomeReady(await startHealthy(signal), signal, true);
    }
    whenAborted(current.gone, () => {
      if (!signal.aborted && reportExit(current)) for (const listener of crashListeners) listener();
    });
  }

  /** Reports how a runtime ended. False for an end in good order, which needs no other runtime. */
  function reportExit({ exit }: RuntimeChild): boolean {
    if (!exit) return false;
    const { failure, ...end } = exit;
    return handleUnexpectedLocalRuntimeExit({
      ...end,
      quitting: quitting(),
      stage,
      capture: (details) => diagnostics.captureLocalRuntimeFailure({ ...details, failure }),
    });
  }

  function captureStartupFailure(error: unknown, { exit }: RuntimeChild): Error {
    return diagnostics.captureStartupFailure(error, 'local_runtime', {
      startupStage: stage,
      timeoutMs: startupTimeoutMs,
      childExitCode: exit?.code ?? null,
      childExitSignal: exit?.signal ?? null,
      failure: exit?.failure ?? null,
    });
  }

  return Object.freeze({
    link,
    get appUrl() {
      return appUrl;
    },
    get localRuntimeStartupStage() {
      return stage;
    },
    get serving() {
      return run !== undefined;
    },
    startLocalServer,
    async waitUntilReady() {
      if (!ready) throw new Error('The local runtime was not started.');
      return ready;
    },
    stopServer,
    get ending() {
      if (!child || link.connected || child.gone.aborted) return undefined;
      const { gone } = child;
      return new Promise<void>((resolve) => whenAborted(gone, resolve));
    },
    onCrash: (listener: () => void) => void crashListeners.push(listener),
  });
}

function logStatus({ state, stage, message }: RuntimeStartupSnapshot): void {
  hostLog.detail(`Local runtime: ${message} (${state}, ${stage})`);
}

function whenAborted(signal: AbortSignal, callback: () => void): void {
  if (signal.aborted) callback();
  else signal.addEventListener('abort', callback, { once: true });
}
