import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { findBrowser, missingBrowserMessage } from '../find-browser.mjs';
import type { EngineAccess } from '../internals.ts';
import type { EngineInfo, EngineLoss, Off, ShellOptions } from '../types/index.ts';
import { type Answer, createConnection, type EngineConnection, type EngineSession } from './connection.ts';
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
  /** Of the engine's command line, without the leading dashes. They count from the next launch. */
  readonly switches: Map<string, string>;
  /** Settles when the engine's process is on its way, before anybody is ready for it; `start` takes it over. */
  launch(): Promise<void>;
  /** Tells a page's session who the browser is, where that differs from what the engine says. */
  identify(session: EngineSession): Promise<unknown>;
  readonly info: EngineInfo | undefined;
  start(): Promise<void>;
  close(): Promise<void>;
  onLost(listener: (loss: EngineLoss) => void): Off;
}

interface Spawned {
  readonly process: ChildProcess;
  readonly server: FramePageServer;
}

interface Launched extends Spawned {
  readonly connection: EngineConnection;
  readonly version: Answer<'Browser.getVersion'>;
}

interface Running extends Omit<Launched, 'version'> {
  readonly info: EngineInfo;
  readonly ownUserAgent: string;
  closing: boolean;
}

export function createEngine(options: ShellOptions): Engine {
  const startSteps = new Set<(connection: EngineConnection) => Promise<void> | void>();
  const endSteps = new Set<() => Promise<void> | void>();
  const lostListeners = new Set<(loss: EngineLoss) => void>();
  const switches = new Map<string, string>();
  let launched: Promise<Launched> | undefined;
  let running: Running | undefined;

  async function launch(): Promise<void> {
    const process = spawnEngine(options, switches);
    launched = process.then(connect);
    // Whoever starts the engine hears of it.
    launched.catch(() => {});
    await process.catch(() => {});
  }

  async function start(): Promise<void> {
    if (running) throw new Error('The engine runs already.');
    launched ??= spawnEngine(options, switches).then(connect);
    const { process, server, connection, version } = await launched.finally(() => (launched = undefined));
    try {
      const now: Running = { process, server, connection, ...readInfo(version, options), closing: false };
      running = now;
      process.once('exit', (exitCode, signal) => void ended(now, { exitCode, signal }));
      await Promise.all([
        connection.root.send('Target.setDiscoverTargets', { discover: true }),
        ensureInstalled(connection.root),
      ]);
      await Promise.all([...startSteps].map((step) => step(connection)));
    } catch (error) {
      running = undefined;
      await kill(process);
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
    switches,
    launch,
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

async function spawnEngine(options: ShellOptions, switches: ReadonlyMap<string, string>): Promise<Spawned> {
  const program = options.browser ?? findBrowser();
  if (!program) throw shellError('unavailable', missingBrowserMessage());
  const server = await startFramePageServer(options);
  try {
    const process = await launchEngine({
      program,
      folder: options.folder,
      headless: options.headless ?? false,
      framePagePort: server.port,
      switches,
    });
    return { process, server };
  } catch (error) {
    await server.close();
    throw error;
  }
}

async function connect({ process, server }: Spawned): Promise<Launched> {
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
  try {
    const version = await Promise.race([connection.root.send('Browser.getVersion'), failed]);
    return { process, server, connection, version };
  } catch (error) {
    // The pipe closes a moment before the process tells why.
    const reason = await Promise.race([failed, sleep(500, error, { ref: false })]).catch((told) => told);
    await kill(process);
    await server.close();
    throw reason;
  }
}

function readInfo(
  { product, userAgent }: Launched['version'],
  options: ShellOptions,
): Pick<Running, 'info' | 'ownUserAgent'> {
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
