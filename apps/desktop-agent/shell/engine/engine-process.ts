import type { ChildProcess } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { findBrowser, missingBrowserMessage } from '../find-browser.mjs';
import type { EngineLoss, ShellOptions } from '../types/index.ts';
import { createConnection, type EngineConnection } from './connection.ts';
import { requireDiskRoom } from './disk-room.ts';
import { hasCode, shellError } from './errors.ts';
import { type FramePageServer, startFramePageServer } from './frame-page-server.ts';
import { FROM_ENGINE, launchEngine, TO_ENGINE } from './launch.ts';
import { createPipeTransport } from './pipe.ts';
import { provideDictionary } from './spelling-marks.ts';

/** One run of the browser's program. The server of the frame page lives as long. */
export interface EngineProcess {
  readonly connection: EngineConnection;
  readonly server: FramePageServer;
  /** Settles as soon as it has ended, whoever wanted that. */
  readonly ended: Promise<EngineLoss>;
  /** Carries out a part of the start. When that fails nothing is left running, and the error is fit to show. */
  attempt<Result>(work: Promise<Result>): Promise<Result>;
  /** Settles when it has ended. */
  close(): Promise<void>;
}

/** How long the engine may take to close: it writes to disk what it still holds, on a slow machine slowly. */
const CLOSE_LIMIT_MS = 30_000;

/** What the program ends with when another one has its folder: it left the work to that one, or could not reach it. */
const FOLDER_IS_TAKEN: readonly unknown[] = [0, 21];

/** How long the process may take to tell that it has ended, after its pipe has closed. */
const PIPE_LEAD_MS = 5_000;

/** Settles when the process is on its way; whatever it is asked waits until it can answer. */
export async function startEngineProcess(
  options: ShellOptions,
  switches: ReadonlyMap<string, string>,
): Promise<EngineProcess> {
  const program = options.browser ?? findBrowser();
  if (!program) throw shellError('unavailable', missingBrowserMessage());
  await requireDiskRoom(options.folder);
  const server = await startFramePageServer(options);
  try {
    const { name, folder, headless = false } = options;
    // Only the first start waits for it, and pages do without the marks if it fails.
    if (!headless) await provideDictionary(folder).catch(() => {});
    const child = launchEngine({ program, name, folder, headless, framePagePort: server.port, switches });
    return follow(child, server);
  } catch (error) {
    await server.close();
    throw error;
  }
}

function follow(child: ChildProcess, server: FramePageServer): EngineProcess {
  const connection = createConnection(
    createPipeTransport(child.stdio[TO_ENGINE] as Writable, child.stdio[FROM_ENGINE] as Readable),
  );
  let complaint = 'The browser ended at once.';
  let closing = false;

  const ended = new Promise<EngineLoss>((resolve) => {
    child.once('exit', (exitCode, signal) => {
      if (FOLDER_IS_TAKEN.includes(exitCode))
        complaint += ' Another Orvanta may be using the same data folder.';
      resolve({ exitCode, signal });
    });
    child.on('error', ({ message }) => {
      if (child.pid !== undefined) return;
      complaint = `The browser could not be started: ${message}`;
      resolve({ exitCode: null, signal: null });
    });
  });
  const nothingLeft = ended.then(server.close);
  const failed = ended.then((): never => {
    throw shellError('failed', complaint);
  });
  // Only a start cares.
  failed.catch(() => {});

  async function attempt<Result>(work: Promise<Result>): Promise<Result> {
    try {
      return await Promise.race([work, failed]);
    } catch (error) {
      const reason = hasCode(error, 'gone') ? await lastWords(error) : error;
      if (!closing) child.kill('SIGKILL');
      await nothingLeft;
      throw reason;
    }
  }

  /**
   * The error that the process ended with, else the given one: that its pipe has closed tells nobody
   * anything.
   */
  function lastWords(error: unknown): Promise<unknown> {
    return Promise.race([failed, sleep(PIPE_LEAD_MS, error, { ref: false })]).catch((told) => told);
  }

  async function close(): Promise<void> {
    closing = true;
    connection.root.send('Browser.close').catch(() => {});
    const timer = setTimeout(() => child.kill('SIGKILL'), CLOSE_LIMIT_MS);
    await nothingLeft;
    clearTimeout(timer);
  }

  return Object.freeze({ connection, server, ended, attempt, close });
}
