import { randomBytes } from 'node:crypto';
import type { Stats } from 'node:fs';
import { mkdir, open, readdir, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';

import { errorCode } from '#shared/coded-error.ts';

/** Replaces a JSON file so that a crash at any moment leaves the old or the new one, whole. */
export function atomicWriteJson(file: string, value: unknown): Promise<void> {
  return atomicWrite(file, `${JSON.stringify(value, null, 2)}\n`);
}

/**
 * Writes a file as a whole or not at all. Without `mode` only the user may read it, as is right for the profile's own
 * data.
 */
export async function atomicWrite(
  file: string,
  contents: string | Uint8Array,
  mode?: FileMode,
): Promise<void> {
  const folder = dirname(file);
  const temporary = `${file}.${process.pid}.${Date.now()}.${randomDigits()}.tmp`;
  await mkdir(folder, { recursive: true, ...(mode !== 'usual' && { mode: 0o700 }) });
  try {
    await writeThrough(temporary, contents, mode);
    await retryWhileBusy(() => rename(temporary, file));
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
  await flushFolder(folder);
}

/** How atomic writes name their temporary files: process, time, a number. */
const TEMPORARY_NAME = /\.\d+\.(\d{13})\.[\da-z]+\.tmp$/;

/**
 * Removes the temporary files that killed writers left below a folder; they may hold copies of secrets. Those begun
 * since this process started are somebody's work in progress. Never fails.
 */
export async function sweepTemporaryFiles(folder: string, { except = '' } = {}): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) {
      if (entry.name !== except) await sweepTemporaryFiles(path);
    } else if (Number(TEMPORARY_NAME.exec(entry.name)?.[1]) < performance.timeOrigin)
      await rm(path).catch(() => {});
  }
}

const BUSY_CODES = new Set(['EACCES', 'EBUSY', 'EPERM']);
const BUSY_WAITS_MS = [25, 50, 100, 200, 400];

/** Virus scanners and indexers hold a fresh file open for a moment, and some systems then refuse to move it. */
export async function retryWhileBusy(
  operation: () => Promise<void>,
  wait: (ms: number) => Promise<unknown> = sleep,
): Promise<void> {
  for (const ms of BUSY_WAITS_MS) {
    try {
      return await operation();
    } catch (error) {
      if (!BUSY_CODES.has(errorCode(error))) throw error;
      await wait(ms);
    }
  }
  return operation();
}

/** Permission bits, what the user's other programs give a new file, or who may do what with a file that is replaced. */
export type FileMode = number | 'usual' | Pick<Stats, 'mode' | 'uid' | 'gid'>;

async function writeThrough(
  file: string,
  contents: string | Uint8Array,
  mode: FileMode = 0o600,
): Promise<void> {
  const handle = await open(file, 'w', mode === 'usual' ? 0o666 : 0o600);
  try {
    if (typeof mode === 'object') {
      const { uid, gid } = await handle.stat();
      if (uid !== mode.uid || gid !== mode.gid) await handle.chown(mode.uid, mode.gid);
      await handle.chmod(mode.mode & 0o777);
    } else if (mode !== 'usual') await handle.chmod(mode);
    await handle.writeFile(contents);
    await handle.sync();
  } finally {
    await handle.close();
  }
}

/** Has the system write a folder's list of files to the disk. Not every one can; the file itself is already safe. */
export async function flushFolder(folder: string): Promise<void> {
  const handle = await open(folder, 'r').catch(() => null);
  await handle?.sync().catch(() => {});
  await handle?.close().catch(() => {});
}

function randomDigits(): string {
  return randomBytes(6).readUIntBE(0, 6).toString(36);
}
