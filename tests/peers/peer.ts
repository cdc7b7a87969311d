// Large real programs that tests run against. They are no dependencies of the project: the first test that needs one
// installs it into a cache that all checkouts share.
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, rename, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

import { errorMessage } from '#shared/coded-error.ts';

export interface Peer {
  /** Names its folder in the cache, so it holds the version. */
  readonly name: string;
  /** Fills an empty folder, which is moved afterwards. Fails where the peer cannot be had. */
  readonly install: (folder: string) => Promise<unknown>;
}

const INSTALL_LIMIT_MS = 300_000;

/**
 * The folder of an installed peer. Where it cannot be installed: undefined and a line that says so, or a failure when
 * `CI` is set. Ask at the top of a test file, where no time limit runs, and skip with `test.skipIf(!folder)`.
 */
export async function findPeer({ name, install }: Peer, env = process.env): Promise<string | undefined> {
  const folder = join(env.XDG_CACHE_HOME || join(homedir(), '.cache'), 'orvanta-test-peers', name);
  if (existsSync(folder)) return folder;
  try {
    await installWhole(folder, install);
    return folder;
  } catch (error) {
    if (env.CI) throw new Error(`${name} could not be installed.`, { cause: error });
    // Not through the console, of which a run shows only what failed tests wrote.
    process.stderr.write(`Passed over: what needs ${name} (${errorMessage(error).split('\n')[0]})\n`);
    return undefined;
  }
}

/** The same for a peer whose absence never fails a run. */
export function findOptionalPeer(peer: Peer): Promise<string | undefined> {
  return findPeer(peer, { ...process.env, CI: '' });
}

async function installWhole(folder: string, install: Peer['install']): Promise<void> {
  await mkdir(join(folder, '..'), { recursive: true });
  const work = await mkdtemp(`${folder}.`);
  try {
    await install(work);
    await rename(work, folder);
  } catch (error) {
    // Another run may have been quicker.
    if (!existsSync(folder)) throw error;
  } finally {
    await rm(work, { recursive: true, force: true });
  }
}

/**
 * A peer that is a package of the npm registry, with the others that it is used with, such as `react@19.2.1`. They lie in
 * `node_modules/` of the peer's folder; no script of theirs runs.
 */
export function npmPeer(name: string, version: string, ...others: readonly string[]): Peer {
  const flags = ['--prefix=.', '--ignore-scripts', '--no-audit', '--no-fund', '--fetch-retries=0'];
  return {
    name: `${name.replace('/', '+')}@${version}`,
    install: (cwd) =>
      promisify(execFile)('npm', ['install', `${name}@${version}`, ...others, ...flags], {
        cwd,
        timeout: INSTALL_LIMIT_MS,
        shell: process.platform === 'win32',
      }),
  };
}
