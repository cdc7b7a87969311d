import { readlinkSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

import type { EngineAccess } from '../internals.ts';
import type { CommandLine, EngineInfo, EngineLoss, Off, ShellOptions } from '../types/index.ts';
import type { Answer, EngineConnection, EngineSession } from './connection.ts';
import { type EngineProcess, startEngineProcess } from './engine-process.ts';
import { engineGone, shellError } from './errors.ts';
import { BLANK_PATH } from './frame-page-server.ts';
import { ensureInstalled } from './installation.ts';
import { canHaveSandbox, ENGINE_FOLDER } from './launch.ts';
import { forgetOwnLists } from './own-lists.ts';
import { prepareProfile } from './profile-preferences.ts';
import { forgetReadCookies, keepUnreadCookies } from './unread-cookies.ts';

/** The oldest engine with everything the shell rests on. */
const OLDEST_MAJOR_VERSION = 150;

/**
 * How long to wait for an earlier engine to end. The engine of an application that was killed takes a moment
 * to notice, and lets no other into its profile.
 */
const PREVIOUS_ENDS_WITHIN_MS = 15_000;

export interface Engine extends EngineAccess {
  readonly options: ShellOptions;
  /** The switches of the engine's command line. A change counts from the next launch. */
  readonly commandLine: CommandLine;
  /** Sends the engine on its way before anybody is ready for it; `start` takes it over. Never fails: `start` does. */
  launch(): Promise<void>;
  /** Tells a page's session who the browser is, where that differs from what the engine says. */
  identify(session: EngineSession): Promise<unknown>;
  readonly info: EngineInfo | undefined;
  start(): Promise<void>;
  /** Ends the engine, also one that has only been launched. */
  close(): Promise<void>;
  onLost(listener: (loss: EngineLoss) => void): Off;
}

interface Running {
  readonly engine: EngineProcess;
  readonly info: EngineInfo;
  readonly ownUserAgent: string;
  closing: boolean;
}

export function createEngine(options: ShellOptions): Engine {
  const startSteps = new Set<(connection: EngineConnection) => Promise<void> | void>();
  const endSteps = new Set<() => Promise<void> | void>();
  const lostListeners = new Set<(loss: EngineLoss) => void>();
  const switches = new Map<string, string>();
  /** The engine's process, once it has been sent on its way. */
  let launched: Promise<EngineProcess> | undefined;
  let running: Running | undefined;
  /** Whether another engine had the profile when this one was sent on its way. */
  let wasInUse = false;

  async function send(): Promise<EngineProcess> {
    wasInUse = isProfileInUse(options.folder);
    if (!wasInUse) {
      // Left by a crash. When the computer's name has changed since, the engine takes it for another computer's and asks.
      rmSync(lockOf(options.folder), { force: true });
      // Only the first start writes, and everything else works if that fails.
      await prepareProfile(options.folder).catch(() => {});
      await keepUnreadCookies(options.folder).catch(() => {});
      // After a crash they are still there.
      await forgetOwnLists(options.folder).catch(() => {});
    }
    return startEngineProcess(options, switches);
  }

  async function launch(): Promise<void> {
    launched = send();
    await launched.catch(() => {});
  }

  async function start(): Promise<void> {
    if (running) throw new Error('The engine runs already.');
    const until = Date.now() + PREVIOUS_ENDS_WITHIN_MS;
    for (;;) {
      try {
        return await startOnce();
      } catch (error) {
        if (Date.now() > until || !(wasInUse || isProfileInUse(options.folder))) throw error;
        await sleep(200);
      }
    }
  }

  async function startOnce(): Promise<void> {
    launched ??= send();
    try {
      const engine = await launched;
      await engine.attempt(prepare(engine));
      void engine.ended.then(lost);
    } catch (error) {
      running = undefined;
      throw error;
    } finally {
      launched = undefined;
    }
  }

  /**
   * Gets a started engine ready for the first window. The first window waits for the answers, so nothing
   * waits for one that it does not need.
   */
  async function prepare(engine: EngineProcess): Promise<void> {
    const { connection } = engine;
    const { root } = connection;
    const begun = root.send('Browser.getVersion').then((answer) => {
      running = { engine, ...readIdentity(answer, options), closing: false };
      return Promise.all([...startSteps].map((step) => step(connection)));
    });
    forgetReadCookies(options.folder, root).catch(() => {});
    await Promise.all([
      begun,
      root.send('Target.setDiscoverTargets', { discover: true }),
      ensureInstalled(root, join(options.folder, ENGINE_FOLDER)),
    ]);
  }

  async function lost(loss: EngineLoss): Promise<void> {
    const wanted = running?.closing;
    running = undefined;
    if (wanted) return;
    await runEndSteps();
    for (const listener of lostListeners) listener(loss);
  }

  async function close(): Promise<void> {
    const engine = running?.engine ?? (await launched?.catch(() => undefined));
    launched = undefined;
    if (running) {
      running.closing = true;
      await runEndSteps();
    }
    await engine?.close();
    if (engine) await forgetOwnLists(options.folder).catch(() => {});
  }

  async function runEndSteps(): Promise<void> {
    await Promise.allSettled([...endSteps].map(async (step) => step()));
  }

  /**
   * Gives a session the application's user agent. Left alone where possible: an override also silences the
   * engine's other ways of saying who it is.
   */
  async function identify(session: EngineSession): Promise<void> {
    const userAgent = running?.info.userAgent;
    if (userAgent !== undefined && userAgent !== running?.ownUserAgent)
      await session.send('Network.setUserAgentOverride', { userAgent });
  }

  return Object.freeze({
    options,
    commandLine: Object.freeze({
      get: (name: string) => switches.get(name) ?? '',
      set: (name: string, value = '') => void switches.set(name, value),
    }),
    launch,
    start,
    close,
    identify,
    get info() {
      return running?.info;
    },
    get connection() {
      if (!running) throw engineGone();
      return running.engine.connection;
    },
    get localBlankPage() {
      return `http://127.0.0.1:${running?.engine.server.port}${BLANK_PATH}`;
    },
    onStart: (step: (connection: EngineConnection) => Promise<void> | void) => keep(startSteps, step),
    onEnd: (step: () => Promise<void> | void) => keep(endSteps, step),
    onLost: (listener: (loss: EngineLoss) => void) => keep(lostListeners, listener),
  });
}

const lockOf = (folder: string) => join(folder, ENGINE_FOLDER, 'SingletonLock');

/** Whether a process that still lives uses the profile; its lock may outlast it. */
function isProfileInUse(folder: string): boolean {
  try {
    const owner = readlinkSync(lockOf(folder));
    return process.kill(Number(owner.split('-').at(-1)), 0);
  } catch {
    return false;
  }
}

function keep<Entry>(entries: Set<Entry>, entry: Entry): Off {
  entries.add(entry);
  return () => void entries.delete(entry);
}

function readIdentity(
  { product, userAgent }: Answer<'Browser.getVersion'>,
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
  return {
    info: Object.freeze({ version, majorVersion, userAgent: told, sandboxed: canHaveSandbox() }),
    ownUserAgent: userAgent,
  };
}
