import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { sweepTemporaryFiles } from './atomic-write.ts';

test('a sweep takes what killed writers left, and neither a write under way nor the person’s own files', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'sweep-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const data = join(folder, 'data');
  await mkdir(data);
  const kept = ['notes.tmp', `tasks.json.12.${Date.now()}.k3.tmp`];
  for (const name of [...kept, 'secrets.json.12.1700000000000.k3.tmp']) await writeFile(join(data, name), '');
  await sweepTemporaryFiles(folder);
  expect((await readdir(data)).sort()).toEqual(kept);
});
