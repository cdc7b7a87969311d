import { existsSync } from 'node:fs';
import { mkdtemp, readdir, readFile, rm, statfs, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import { showErrorWithSpareEngine } from './spare-engine-dialog.ts';

vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  return { ...real, statfs: vi.fn(real.statfs) };
});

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

test.runIf(existsSync('/dev/shm'))('on a full disk the engine has its folder in memory', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'orvanta-spare-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const browser = join(folder, 'browser');
  await writeFile(browser, `#!/bin/sh\necho "$@" > ${browser}.said\n`, { mode: 0o755 });
  vi.mocked(statfs).mockResolvedValueOnce({ bavail: 0, bsize: 4096 } as never);
  const options = { name: 'Orvanta', folder: '/not/there', browser, headless: true };
  await showErrorWithSpareEngine(options, 'Orvanta could not start', 'The disk is full.');
  const [, used] = /--user-data-dir=(\S+)/.exec(await readFile(`${browser}.said`, 'utf8')) ?? [];
  expect(used).toMatch(/^\/dev\/shm\/orvanta-/);
  expect(existsSync(used!)).toBe(false);
});
