// Some files hold so much of the person's that damage to one would cost all of it. Beside each lies a copy of what was
// saved last, so that nothing outlives its deletion there.
import { copyFileSync, renameSync, rmSync } from 'node:fs';
import { copyFile, rm } from 'node:fs/promises';

import { errorCode } from '#shared/coded-error.ts';

const copyOf = (file: string) => `${file}.copy`;

/** Keeps a copy of what was just saved. Never fails: an older copy goes rather than stays. */
export async function keepCopy(file: string): Promise<void> {
  await copyFile(file, copyOf(file)).catch(() => rm(copyOf(file), { force: true }).catch(() => {}));
}

export function keepCopySync(file: string): void {
  try {
    copyFileSync(file, copyOf(file));
  } catch {
    try {
      rmSync(copyOf(file), { force: true });
    } catch {
      // The next save tries again.
    }
  }
}

/** Puts the copy in the place of a file that was set aside. False when there is none. */
export function takeCopy(file: string): boolean {
  try {
    renameSync(copyOf(file), file);
    return true;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  }
}
