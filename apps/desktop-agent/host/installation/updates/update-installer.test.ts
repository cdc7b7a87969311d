import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';

import type { runProgram } from '#shell/system/run-program.ts';
import { createUpdateInstaller } from './update-installer.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvan-installer-'));
});
afterEach(() => rm(folder, { recursive: true }));

test('on macOS a bundle takes the place of the old one only when the system accepts its signature', async () => {
  const bundle = join(folder, 'Orvanta.app');
  await mkdir(join(bundle, 'Contents/old'), { recursive: true });
  let complaint = 'a sealed resource is missing';
  const run: typeof runProgram = async (program, args) => {
    if (program.endsWith('ditto'))
      await mkdir(join(args.at(-1)!, 'Orvanta.app/Contents/new'), { recursive: true });
    const refused = program.endsWith('codesign') && complaint !== '';
    return { exitCode: refused ? 1 : 0, output: '', complaint };
  };
  const installer = createUpdateInstaller('darwin', bundle, run);
  await expect(installer.prepare('update.zip')).rejects.toThrow(`codesign failed: ${complaint}`);
  complaint = '';
  const replace = await installer.prepare('update.zip');
  expect(await readdir(join(bundle, 'Contents'))).toEqual(['old']);
  expect(replace()).toEqual({ command: '/usr/bin/open', args: ['-n', bundle] });
  expect(await readdir(join(bundle, 'Contents'))).toEqual(['new']);
});

test('an update that has gone meanwhile leaves the old version in its place', async () => {
  const installed = join(folder, 'orvanta');
  await mkdir(join(installed, 'old'), { recursive: true });
  const run: typeof runProgram = async (_program, args) => {
    await mkdir(join(args.at(-1)!, 'orvanta'));
    return { exitCode: 0, output: '', complaint: '' };
  };
  const installer = createUpdateInstaller('linux', installed, run);
  const replace = await installer.prepare('update.tar.gz');
  await installer.clean();
  expect(replace).toThrow();
  expect(await readdir(installed)).toEqual(['old']);
});

test('on Windows the paths are handed to the installing script as data', async () => {
  const installer = createUpdateInstaller('win32', 'C:/Apps/$(evil)/Orvanta');
  const { args, env } = (await installer.prepare('C:/Users/$(evil)/update.exe'))();
  expect(args.join(' ')).not.toContain('evil');
  expect(env).toEqual({
    ORVAN_INSTALLER: 'C:/Users/$(evil)/update.exe',
    ORVAN_PROGRAM: 'C:/Apps/$(evil)/Orvanta/Orvanta.exe',
  });
});
