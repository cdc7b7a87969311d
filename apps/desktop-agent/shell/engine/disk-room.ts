import { statfs } from 'node:fs/promises';

import { codedError } from '#shared/coded-error.ts';

const LEAST_BYTES = 64 * 1024;
/** The engine writes its measurements into a file of this size, when there is room for it. */
const MEASUREMENTS_BYTES = 4 * 1024 * 1024;

/**
 * Refuses to start the engine on a full disk, where it would start and then never answer. One that was killed there
 * leaves just the room that its measurements took, and the next one takes it again.
 */
export async function requireDiskRoom(folder: string, read: typeof statfs = statfs): Promise<void> {
  const disk = await read(folder).catch(() => undefined);
  // Some file systems have no size to tell.
  if (!disk?.blocks) return;
  const free = disk.bavail * disk.bsize;
  const left = free < MEASUREMENTS_BYTES ? free : free - MEASUREMENTS_BYTES;
  if (left >= LEAST_BYTES) return;
  throw codedError('ENOSPC', 'There is no space left on the disk.');
}
