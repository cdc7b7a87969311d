import { createHash } from 'node:crypto';
import { cp, mkdir, mkdtemp, readFile, rename, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { findBrowser } from '../find-browser.mjs';
import { createShell } from '../shell.ts';
import { createShellCore, type ShellCore } from '../shell-core.ts';
import type { Application, Shell, ShellOptions } from '../types/index.ts';

interface Started extends AsyncDisposable {
  readonly folder: string;
}

export interface TestShell extends Started {
  readonly shell: Shell;
}

export interface TestCore extends Started, ShellCore {}

const CACHE = fileURLToPath(new URL('../../../../node_modules/.cache/orvanta-engine/', import.meta.url));
const MANIFEST_SOURCE = new URL('../engine/frame-page-server.ts', import.meta.url);

/** A shell of its own in a temporary folder, without a display. Everything of it is gone after `await using`. */
export async function startTestShell(options: Partial<ShellOptions> = {}): Promise<TestShell> {
  const place = await prepareFolder(options.folder);
  const shell = createShell({ name: 'Orvanta', headless: true, ...options, folder: place.folder });
  await shell.application.start();
  return Object.freeze({
    shell,
    folder: place.folder,
    [Symbol.asyncDispose]: () => place.leave(shell.application),
  });
}

/** The same with the shell's inner side in sight. */
export async function startTestCore(): Promise<TestCore> {
  const place = await prepareFolder(undefined);
  const core = createShellCore({ name: 'Orvanta', headless: true, folder: place.folder });
  const { application } = core.parts;
  await application.start();
  return Object.freeze({
    ...core,
    folder: place.folder,
    [Symbol.asyncDispose]: () => place.leave(application),
  });
}

async function prepareFolder(given: string | undefined) {
  const folder = given ?? (await mkdtemp(join(tmpdir(), 'orvanta-shell-')));
  const prepared = join(CACHE, await preparedName());
  const profile = join(folder, 'engine');
  const isPrepared = await cp(prepared, profile, { recursive: true, force: false }).then(
    () => true,
    () => false,
  );
  return {
    folder,
    async leave(application: Application): Promise<void> {
      await application.quit();
      if (!isPrepared) await keepProfile(profile, prepared);
      if (!given) await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/** Installing takes seconds and always gives the same: the first test keeps the profile for all others. */
async function keepProfile(profile: string, prepared: string): Promise<void> {
  const copy = `${prepared}-${process.pid}`;
  await mkdir(CACHE, { recursive: true });
  await cp(profile, copy, { recursive: true });
  // Somebody else may have been quicker.
  await rename(copy, prepared).catch(() => rm(copy, { recursive: true, force: true }));
}

async function preparedName(): Promise<string> {
  const program = findBrowser() ?? '';
  const { mtimeMs = 0 } = await stat(program).catch(() => ({ mtimeMs: 0 }));
  const manifest = await readFile(MANIFEST_SOURCE, 'utf8');
  return createHash('sha256')
    .update(JSON.stringify([program, mtimeMs, manifest]))
    .digest('hex')
    .slice(0, 16);
}
