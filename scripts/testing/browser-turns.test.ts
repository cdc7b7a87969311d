import { spawn } from 'node:child_process';
import { mkdtempDisposable, readdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

const MODULE = new URL('browser-turns.ts', import.meta.url).href;

test('a turn passes on when its holder is killed, first to who yields least', async () => {
  await using folder = await mkdtempDisposable(join(tmpdir(), 'orvan-turns-test-'));
  const served: string[] = [];

  async function queue(name: string, yieldMs: number) {
    const options = JSON.stringify({ folder: folder.path, slots: 1, yieldMs });
    const script = `await (await import('${MODULE}')).takeTurn(${options}); console.log(); process.stdin.resume()`;
    const child = spawn(process.execPath, ['--input-type=module', '-e', script]);
    onTestFinished(() => void child.kill('SIGKILL'));
    child.stdout.once('data', () => served.push(name));
    await expect.poll(async () => String(await readdir(folder.path))).toContain(`-${child.pid}`);
    return child;
  }

  const holder = await queue('holder', 0);
  await expect.poll(() => served).toEqual(['holder']);
  await queue('whole run', 600_000);
  const single = await queue('single test', 0);
  expect(served).toEqual(['holder']);
  holder.kill('SIGKILL');
  await expect.poll(() => served).toEqual(['holder', 'single test']);
  single.kill('SIGKILL');
  await expect.poll(() => served).toEqual(['holder', 'single test', 'whole run']);
});
