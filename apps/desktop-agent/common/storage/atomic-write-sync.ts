import { closeSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

let sequence = 0;

/**
 * Replaces a file in one breath, for the few small stores that must answer at once. A crash at any moment leaves the
 * old or the new file, whole.
 */
export function atomicWriteSync(file: string, contents: string): void {
  const folder = dirname(file);
  const temporary = temporaryNameFor(file);
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeThrough(temporary, contents);
    renameSync(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
  flushFolder(folder);
}

/** A name beside the file that no other write of any process has. */
export function temporaryNameFor(file: string): string {
  return `${file}.${process.pid}.${Date.now()}.${sequence++}.tmp`;
}

function writeThrough(file: string, contents: string): void {
  const descriptor = openSync(file, 'wx', 0o600);
  try {
    writeFileSync(descriptor, contents);
    fsyncSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
}

/** Has the system write a folder's list of files to the disk. Not every one can; the file itself is already safe. */
function flushFolder(folder: string): void {
  let descriptor: number | undefined;
  try {
    descriptor = openSync(folder, 'r');
    fsyncSync(descriptor);
  } catch {
    // Nothing more can be done about it.
  } finally {
    if (descriptor !== undefined) closeSync(descriptor);
  }
}
