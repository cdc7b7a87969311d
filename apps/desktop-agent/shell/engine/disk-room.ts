import { statfs } from 'node:fs/promises';

import { codedError } from '#shared/coded-error.ts';

const LEAST_BYTES = 64 * 1024;

/** On a full disk the engine starts, and then never answers. */
export async function requireDiskRoom(folder: string, read: typeof statfs = statfs): Promise<void> {
  const disk = await read(folder).catch(() => undefined);
  // Some file systems have no size to tell.
  if (!disk?.blocks || disk.bavail * disk.bsize >= LEAST_BYTES) return;
  throw codedError('ENOSPC', 'There is no space left on the disk.');
}
