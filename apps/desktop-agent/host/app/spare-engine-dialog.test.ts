import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import { showErrorWithSpareEngine } from './spare-engine-dialog.ts';

test('without any engine nothing is shown, and nothing is left behind', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'orvanta-spare-'));
  vi.stubEnv('TMPDIR', folder);
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await rm(folder, { recursive: true });
  });
  const options = { name: 'Orvanta', folder: '/not/there', browser: '/not/there/either', headless: true };
  await showErrorWithSpareEngine(options, 'Orvanta could not start', 'The disk is full.');
  expect(await readdir(folder)).toEqual([]);
});
