import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ensurePages } from '../apps/desktop-agent/renderer/scripts/ensure-pages.ts';

/** With the number of the run's process. Short, because browsers have sockets in it, whose paths may not be long. */
const RUN_FOLDER = /^orvan-(\d+)-/;

/**
 * Tests in real pages need the pages. And whatever tests and their browsers write has one folder that goes with the
 * run, also when a test was stopped before it could clean up.
 */
export async function setup(): Promise<() => Promise<void>> {
  await ensurePages();
  const usual = tmpdir();
  await removeAbandoned(usual);
  const folder = await mkdtemp(join(usual, `orvan-${process.pid}-`));
  // Compiled modules are worth keeping from one run to the next.
  process.env.NODE_COMPILE_CACHE ??= join(usual, 'node-compile-cache');
  process.env.TMPDIR = folder;
  return () => remove(folder);
}

/** A run that was killed could remove nothing. */
async function removeAbandoned(usual: string): Promise<void> {
  const abandoned = (await readdir(usual)).filter((name) => {
    const pid = RUN_FOLDER.exec(name)?.[1];
    return pid !== undefined && hasEnded(Number(pid));
  });
  await Promise.all(abandoned.map((name) => remove(join(usual, name))));
}

function hasEnded(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return false;
  } catch (error) {
    // Another person's process may not be asked, and so it runs.
    return error instanceof Error && 'code' in error && error.code === 'ESRCH';
  }
}

function remove(folder: string): Promise<void> {
  return rm(folder, { recursive: true, force: true, maxRetries: 10 });
}
