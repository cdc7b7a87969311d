import type { ChildProcess } from 'node:child_process';

import { findFreePort } from '#common/network/free-port.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { hostLog } from '../app/host-log.ts';
import { askChild } from './ask-child.ts';
import { hasEnded, startScript, stopChild } from './script-child.ts';
import { pause } from './wait-for-local-server.ts';

/** The process that serves the UI's pages; replaced when it dies. */
export interface FrontendServer {
  /** Undefined whenever our own server does not answer: another program could have taken its place. */
  readonly bundledFrontendUrl: string | undefined;
  /** Settles when one that has died is replaced, or can't be. Undefined while there is nothing to wait for. */
  readonly absence: Promise<void> | undefined;
  /** Gives the address of the running one, when there is one. */
  startBundledFrontendServer(): Promise<string>;
  stopFrontendServer(): Promise<void>;
  /**
   * One that has died is replaced. When the pages had to move to another address, those that are open have lost their
   * server and their rights.
   */
  onReturn(listener: (hasMoved: boolean) => void): void;
}

export interface FrontendServerOptions {
  readonly entry: string;
  /** Where it runs. */
  readonly folder: string;
  readonly quitting: () => boolean;
  /** Only for one that hangs: a busy machine takes its time to start a process. */
  readonly startTimeoutMs: number;
}

const PROBE_DELAY_MS = 100;

export function createFrontendServer(options: FrontendServerOptions): FrontendServer {
  const { entry, folder, quitting, startTimeoutMs } = options;
  const returnListeners: ((hasMoved: boolean) => void)[] = [];
  let child: ChildProcess | undefined;
  let url: string | undefined;
  let starting: Promise<string> | undefined;
  let absence: Promise<void> | undefined;

  async function startBundledFrontendServer(): Promise<string> {
    return url ?? starting ?? track(findFreePort().then(begin));
  }

  function track(start: Promise<string>): Promise<string> {
    starting = start.finally(() => {
      starting = undefined;
    });
    return starting;
  }

  async function begin(port: number): Promise<string> {
    if (quitting()) throw new Error(`${BRAND_NAME} is quitting.`);
    const address = `http://127.0.0.1:${port}`;
    const told: EnvironmentVariables = { ORVAN_FRONTEND_PORT: String(port) };
    const started = startScript({ entry, folder, env: { ...process.env, ...told } });
    child = started;
    started.once('exit', () => {
      if (child === started) lose(port);
    });
    if (!(await serves(started, address, startTimeoutMs))) {
      await stopFrontendServer();
      throw new Error(`${BRAND_NAME} could not start its bundled frontend at ${address}.`);
    }
    url = address;
    return address;
  }

  function lose(port: number): void {
    const lost = url;
    child = undefined;
    url = undefined;
    if (!lost || quitting()) return;
    hostLog.warn(`The bundled frontend at ${lost} ended; starting it again.`);
    // Complete pages go on working when their address does. Only when somebody else took it, they have to move.
    absence = track(begin(port).catch(async () => begin(await findFreePort())))
      .then(
        (address) => {
          for (const listener of returnListeners) listener(address !== lost);
        },
        (error: unknown) => {
          if (!quitting()) hostLog.error(errorMessage(error));
        },
      )
      .finally(() => {
        absence = undefined;
      });
  }

  async function stopFrontendServer(): Promise<void> {
    const last = child;
    child = undefined;
    url = undefined;
    if (last) await stopChild(last);
  }

  return Object.freeze({
    get bundledFrontendUrl() {
      return url;
    },
    get absence() {
      return absence;
    },
    startBundledFrontendServer,
    stopFrontendServer,
    onReturn: (listener: (hasMoved: boolean) => void) => void returnListeners.push(listener),
  });
}

/**
 * Whether the child serves the pages. An answer at the address proves nothing before it has said itself that
 * it listens there.
 */
async function serves(child: ChildProcess, address: string, timeoutMs: number): Promise<boolean> {
  const limit = AbortSignal.timeout(timeoutMs);
  await announcement(child, address, limit);
  while (!hasEnded(child) && !limit.aborted) {
    if (await probeFrontendServer(address)) return !hasEnded(child);
    await pause(PROBE_DELAY_MS);
  }
  return false;
}

/** Settles when the child has named the address, has ended or took too long. */
function announcement(child: ChildProcess, address: string, limit: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    let output = '';
    const read = (chunk: string) => {
      output += chunk;
      if (output.includes(address)) finish();
    };
    const finish = () => {
      child.stdout?.off('data', read);
      child.off('exit', finish).off('error', finish);
      limit.removeEventListener('abort', finish);
      resolve();
    };
    child.stdout?.on('data', read);
    child.once('exit', finish).once('error', finish);
    limit.addEventListener('abort', finish, { once: true });
  });
}

export async function probeFrontendServer(url: string): Promise<boolean> {
  try {
    const { status } = await askChild(url, AbortSignal.timeout(1500));
    return status >= 200 && status < 400;
  } catch {
    return false;
  }
}
