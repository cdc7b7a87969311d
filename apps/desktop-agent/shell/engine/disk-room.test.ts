import type { statfs } from 'node:fs/promises';
import { expect, test } from 'vitest';

import { requireDiskRoom } from './disk-room.ts';

const disk = (blocks: number, bavail: number) =>
  (async () => ({ blocks, bavail, bsize: 4096 })) as unknown as typeof statfs;

test('the engine needs room on the disk, as far as that can be told', async () => {
  await expect(requireDiskRoom('/data', disk(1000, 3))).rejects.toMatchObject({ code: 'ENOSPC' });
  await requireDiskRoom('/data', disk(1000, 16));
  // Its measurements take 1024 of these blocks, if they fit.
  await expect(requireDiskRoom('/data', disk(9000, 1030))).rejects.toMatchObject({ code: 'ENOSPC' });
  await requireDiskRoom('/data', disk(9000, 1023));
  await requireDiskRoom('/data', disk(9000, 1040));
  await requireDiskRoom('/data', disk(0, 0));
  await requireDiskRoom('/not/there');
});
