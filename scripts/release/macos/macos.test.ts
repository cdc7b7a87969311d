import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';

import { startFixtureServer } from './fixture-server.ts';
import { createMacOSSystem } from './system.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvan-macos-'));
});
afterEach(() => rm(folder, { recursive: true }));

test('the feed offers the files of the candidate and nothing else', async () => {
  const names = /^(?:latest-mac\.yml|Orvanta-2\.0\.0-(?:arm64|x64)\.zip)$/;
  await mkdir(join(folder, 'outputs'));
  for (const name of ['Orvanta-2.0.0-arm64.zip', 'Orvanta-1.9.0-arm64.zip'])
    await writeFile(join(folder, 'outputs', name), name);
  const server = await startFixtureServer({ folder: join(folder, 'outputs'), names });
  const ask = async (path: string) => {
    const response = await fetch(server.feedUrl + path);
    return [response.status, await response.text(), response.headers.get('content-length')];
  };
  try {
    // Each file contains its own name, so the body shows which one was served; that name has 23
    // characters, hence the length.
    const found = [200, 'Orvanta-2.0.0-arm64.zip', '23'];
    expect(await ask('Orvanta-2.0.0-arm64.zip')).toEqual(found);
    expect(await ask('further/down/Orvanta-2.0.0-arm64.zip')).toEqual(found);
    // In turn: a file that exists but has a name outside the pattern, an allowed name without a
    // file, an encoded way out of the folder, and no name.
    const other = ['Orvanta-1.9.0-arm64.zip', 'Orvanta-2.0.0-x64.zip', '..%2Foutputs', ''];
    for (const path of other) expect(await ask(path), path).toEqual([404, '', null]);
    expect(await (await fetch(server.pageUrl)).text()).toContain('<title>Continuity fixture</title>');
  } finally {
    await server.close();
  }
});

test('a disk image is let go again, also when its application cannot be copied', async () => {
  const calls: string[] = [];
  let full = false;
  const system = createMacOSSystem(async (program, args) => {
    // Keeps only the program and its first argument, enough to follow the order of the commands.
    calls.push([program, args[0]].join(' '));
    if (program === 'ditto' && full) throw new Error('No space left on device');
    return { stdout: '1.3.1\n' };
  });
  const build = await system.install('/releases/Orvanta.dmg', join(folder, 'installed'));
  expect(build.program).toBe(join(folder, 'installed/Orvanta.app/Contents/MacOS/Orvanta'));
  // The trailing newline of the command's output must be gone.
  expect(await system.versionOf(build)).toBe('1.3.1');

  full = true;
  calls.length = 0;
  await expect(system.install('/releases/Orvanta.dmg', folder)).rejects.toThrow('No space left');
  // The copy fails, yet the detach still follows. The source path of `ditto` lies in a random
  // mount folder, so only its beginning is fixed.
  expect(calls).toEqual(['hdiutil attach', expect.stringContaining('ditto '), 'hdiutil detach']);
});
