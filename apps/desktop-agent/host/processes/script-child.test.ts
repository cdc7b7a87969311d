import { once } from 'node:events';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';

import { startScript, stopChild } from './script-child.ts';

test('a child that does not listen is ended, and what it says is logged', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'child-'));
  const log = vi.spyOn(console, 'debug').mockReturnValue();
  const entry = join(folder, 'stubborn.mjs');
  await writeFile(
    entry,
    `process.on('SIGINT', () => {}); console.log(' listening '); setInterval(() => {}, 1000);`,
  );
  const child = startScript({ entry, folder, env: process.env });
  try {
    await vi.waitFor(() => expect(log).toHaveBeenCalledWith('listening'));
    const exit = once(child, 'exit');
    await stopChild(child, 50);
    expect(await exit).toEqual([null, 'SIGKILL']);
    await stopChild(child);
  } finally {
    child.kill('SIGKILL');
    await rm(folder, { recursive: true });
  }
});
