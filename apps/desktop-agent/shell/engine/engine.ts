import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import { findBrowser, missingBrowserMessage } from '../find-browser.mjs';
import type { EngineAccess } from '../internals.ts';
import type { EngineInfo, EngineLoss, Off, ShellOptions } from '../types/index.ts';
import { createConnection, type EngineConnection, type EngineSession } from './connection.ts';
import { shellError } from './errors.ts';
import { BLANK_PATH, type FramePageServer, startFramePageServer } from './frame-page-server.ts';
import { ensureInstalled } from './installation.ts';
import { FROM_ENGINE, launchEngine, TO_ENGINE } from './launch.ts';
import { createPipeTransport } from './pipe.ts';

/** The oldest engine with everything the shell rests on. */
const OLDEST_MAJOR_VERSION = 150;

/** An engine that was asked to close writes to disk what it still holds; this is long enough for that. */
const CLOSE_LIMIT_MS = 5_000;

export interface Engine extends EngineAccess {
  /** Tells a page's session who the browser is, where that differs from what the engine says. */
  identify(session: EngineSession): Promise<unknown>;
  readonly info: EngineInfo | undefined;
  start(switches: ReadonlyMap<string, string>): Promise<void>;
  close(): Promise<void>;
  onLost(listener: (loss: EngineLoss) => void): Off;
}

interface Running {
  readonly process: ChildProcess;
  readonly server: FramePageServer;
  readonly connection: EngineConnection;
  readonly info: EngineInfo;
  readonly ownUserAgent: string;
  closing: boolean;
}

export function createEngine(options: ShellOptions): Engine {
  const startSteps = new Set<(connection: EngineConnection) => Promise<void> | void>();
  const endSteps = new Set<() => Promise<void> | void>();
  const lostListeners = new Set<(loss: EngineLoss) => void>();
  let running: Running | undefined;

  async function start(switches: ReadonlyMap<string, string>): Promise<void> {
    if (running) throw new Error('The engine runs already.');
    const program = options.browser ?? findBrowser();
    if (!program) throw shellError('unavailable', missingBrowserMessage());
    const server = await startFramePageServer(options);
    let process: ChildProcess | undefined;
    try {
      process = await launchEngine({
        program,
        folder: options.folder,
        headless: options.headless ?? false,
        framePagePort: server.port,
        switches,
      });
      const connection = await connect(process);
      const { info, ownUserAgent } = await readInfo(connection, options);
      const now: Running = { process, server, connection, info, ownUserAgent, closing: false };
      running = now;
      process.once('exit', (exitCode, signal) => void ended(now, { exitCode, signal }));
      await Promise.all([
        connection.root.send('Target.setDiscoverTargets', { discover: true }),
        ensureInstalled(connection.root),
      ]);
      for (const step of startSteps) await step(connection);
    } catch (error) {
      running = undefined;
      if (process) await kill(process);
      await server.close();
      throw error;
    }
  }

  async function ended(now: Running, loss: EngineLoss): Promise<void> {
    if (running !== now) return;
    running = undefined;
    void now.server.close();
    if (now.closing) return;
    await runEndSteps();
    for (const listener of lostListeners) listener(loss);
  }

  async function close(): Promise<void> {
    const now = running;
    if (!now) return;
    now.closing = true;
    // It may end by itself before it is asked to.
    const gone = once(now.process, 'exit');
    await runEndSteps();
    now.connection.root.send('Browser.close').catch(() => {});
    const timer = setTimeout(() => now.process.kill('SIGKILL'), CLOSE_LIMIT_MS);
    await gone;
    clearTimeout(timer);
    await now.server.close();
  }

  async function runEndSteps(): Promise<void> {
    await Promise.allSettled([...endSteps].map(async (step) => step()));
  }

  /** Left alone where possible: an override also silences the engine's other ways of saying who it is. */
  async function identify(session: EngineSession): Promise<void> {
    const userAgent = running?.info.userAgent;
    if (userAgent !== undefined && userAgent !== running?.ownUserAgent)
      await session.send('Network.setUserAgentOverride', { userAgent });
  }

  return Object.freeze({
    start,
    close,
    identify,
    get info() {
      return running?.info;
    },
    get connection() {
      if (!running) throw shellError('gone', 'The engine does not run.');
      return running.connection;
    },
    get localBlankPage() {
      return `http://127.0.0.1:${running?.server.port}${BLANK_PATH}`;
    },
    onStart: (step: (connection: EngineConnection) => Promise<void> | void) => keep(startSteps, step),
    onEnd: (step: () => Promise<void> | void) => keep(endSteps, step),
    onLost: (listener: (loss: EngineLoss) => void) => keep(lostListeners, listener),
  });
}

function keep<Entry>(entries: Set<Entry>, entry: Entry): Off {
  entries.add(entry);
  return () => void entries.delete(entry);
}

/** Settles when nobody holds the profile any more. */
async function kill(process: ChildProcess): Promise<void> {
  if (process.pid === undefined || process.exitCode !== null || process.signalCode !== null) return;
  const gone = once(process, 'exit');
  process.kill('SIGKILL');
  await gone;
}

async function connect(process: ChildProcess): Promise<EngineConnection> {
  const failed = new Promise<never>((_, reject) => {
    process.once('error', (error) =>
      reject(shellError('failed', `The browser could not be started: ${error.message}`)),
    );
    process.once('exit', () =>
      reject(
        shellError('failed', 'The browser ended at once. Another Orvanta may be using the same data folder.'),
      ),
    );
  });
  // Only the race below cares; later this is the ordinary end of the engine.
  failed.catch(() => {});
  const connection = createConnection(
    createPipeTransport(process.stdio[TO_ENGINE] as Writable, process.stdio[FROM_ENGINE] as Readable),
  );
  await Promise.race([connection.root.send('Browser.getVersion'), failed]).catch(async (error) => {
    // The pipe closes a moment before the process tells why.
    await Promise.race([failed, new Promise((resolve) => setTimeout(resolve, 500).unref())]);
    throw error;
  });
  return connection;
}

async function readInfo(
  connection: EngineConnection,
  options: ShellOptions,
): Promise<Pick<Running, 'info' | 'ownUserAgent'>> {
  const { product, userAgent } = await connection.root.send('Browser.getVersion');
  const version = product.split('/')[1] ?? '';
  const majorVersion = Number.parseInt(version, 10);
  if (majorVersion < OLDEST_MAJOR_VERSION)
    throw shellError(
      'unsupported',
      `The browser on this computer is too old: it has version ${majorVersion}, and ${options.name} needs ${OLDEST_MAJOR_VERSION} or newer. Update it and start again.`,
    );
  // Without a display the engine names itself differently, which some sites take for a robot.
  const ordinary = userAgent.replace('HeadlessChrome/', 'Chrome/');
  const told = options.userAgent?.(ordinary) ?? ordinary;
  return { info: Object.freeze({ version, majorVersion, userAgent: told }), ownUserAgent: userAgent };
}
