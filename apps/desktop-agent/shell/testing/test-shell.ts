import { createHash } from 'node:crypto';
import { cpSync, existsSync } from 'node:fs';
import { mkdtemp, readFile, rename, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createEngine } from '../engine/engine.ts';
import { findBrowser } from '../find-browser.mjs';
import { createShell } from '../shell.ts';
import { createShellCore, type ShellCore } from '../shell-core.ts';
import type {
  Application,
  PageScript,
  Shell,
  ShellOptions,
  ShellWindow,
  WindowOptions,
} from '../types/index.ts';

interface Started extends AsyncDisposable {
  readonly folder: string;
}

export interface TestShell extends Started {
  readonly shell: Shell;
  /**
   * Opens a window that has the focus, as a person's does. As long as no window has had it the engine puts off
   * low-priority work, and whoever clears data or a cache waits three minutes.
   */
  openWindow(options?: Partial<WindowOptions>): Promise<ShellWindow>;
}

export interface TestCore extends Started, ShellCore {}

/** Lets a page's own scripts speak with the host on some channels, as `host`. */
export function hostInPage(...channels: string[]): PageScript {
  return { world: 'page', frames: 'all', channels, source: '(connection) => { window.host = connection; }' };
}

const CACHE = fileURLToPath(new URL('../../../../node_modules/.cache/orvanta-engine/', import.meta.url));
/** What the prepared profile depends on: the application's manifest, and how it is made. */
const PROFILE_SOURCES = [
  new URL('../engine/frame-page-server.ts', import.meta.url),
  new URL(import.meta.url),
];

/** A shell of its own in a temporary folder, without a display. Everything of it is gone after `await using`. */
export async function startTestShell(
  options: Partial<ShellOptions> = {},
  switches: Readonly<Record<string, string>> = {},
): Promise<TestShell> {
  const folder = await createFolder();
  const engine = createEngine({ name: 'Orvanta', headless: true, ...options, folder });
  for (const [name, value] of Object.entries(switches)) engine.commandLine.set(name, value);
  const shell = createShell(engine);
  return Object.freeze({
    shell,
    openWindow: (options: Partial<WindowOptions> = {}) =>
      shell.windows.open({ title: 'Test', show: 'focused', page: { partition: 'ui' }, ...options }),
    ...(await startIn(folder, shell.application)),
  });
}

/** The same with the shell's inner side in sight. */
export async function startTestCore({ headless = true } = {}): Promise<TestCore> {
  const folder = await createFolder();
  const core = createShellCore(createEngine({ name: 'Orvanta', headless, folder }));
  return Object.freeze({ ...core, ...(await startIn(folder, core.parts.application)) });
}

async function startIn(folder: string, application: Application): Promise<Started> {
  const leave = async () => {
    await application.quit();
    await removeFolder(folder);
  };
  try {
    await copyPreparedProfile(folder);
    await application.start();
  } catch (error) {
    await leave();
    throw error;
  }
  return { folder, [Symbol.asyncDispose]: leave };
}

/** Gives a data folder an engine profile in which the application is installed already. */
export async function copyPreparedProfile(folder: string): Promise<void> {
  copyProfile(await preparedProfile(), join(folder, 'engine'));
}

/**
 * Keeps the times of the files. Where an icon of the application looks newer than the engine remembers, the engine gives the
 * application to the desktop again at each start, in a dozen processes. Only the synchronous call keeps them exactly, and it
 * takes a tenth of the other's time.
 */
function copyProfile(from: string, to: string): void {
  cpSync(from, to, { recursive: true, preserveTimestamps: true });
}

const createFolder = () => mkdtemp(join(tmpdir(), 'orvanta-shell-'));

const removeFolder = (folder: string) => rm(folder, { recursive: true, force: true, maxRetries: 10 });

/** Installing takes seconds and always gives the same, so all tests begin with copies of one profile. */
async function preparedProfile(): Promise<string> {
  const prepared = join(CACHE, await preparedName());
  if (existsSync(prepared)) return prepared;
  const folder = await createFolder();
  const { application } = createShellCore(createEngine({ name: 'Orvanta', headless: true, folder })).parts;
  try {
    await application.start();
    await application.quit();
    const copy = `${prepared}-${process.pid}`;
    copyProfile(join(folder, 'engine'), copy);
    // Somebody else may have been quicker.
    await rename(copy, prepared).catch(() => removeFolder(copy));
  } finally {
    await removeFolder(folder);
  }
  return prepared;
}

async function preparedName(): Promise<string> {
  const program = findBrowser() ?? '';
  const { mtimeMs = 0 } = await stat(program).catch(() => ({ mtimeMs: 0 }));
  const sources = await Promise.all(PROFILE_SOURCES.map((source) => readFile(source, 'utf8')));
  return createHash('sha256')
    .update(JSON.stringify([program, mtimeMs, sources]))
    .digest('hex')
    .slice(0, 16);
}
