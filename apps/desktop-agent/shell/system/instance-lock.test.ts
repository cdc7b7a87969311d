import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, onTestFinished, test } from 'vitest';
import type { Launch } from '../types/index.ts';
import { takeInstanceLock } from './instance-lock.ts';

let folder: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvanta-lock-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

const launch = (name: string): Launch => ({
  arguments: ['orvanta', name],
  workingFolder: '/',
  data: { version: '1' },
});

test('of many launches at once one gets the lock and hears of all others', async () => {
  const names = ['a', 'b', 'c', 'd'];
  const locks = await Promise.all(names.map((name) => takeInstanceLock({ folder, launch: launch(name) })));
  const [lock, ...others] = locks.filter((one) => one !== undefined);
  expect(others).toEqual([]);
  const heard: Launch[] = [];
  let isBusy = false;
  lock?.onLaunch((one) => {
    if (isBusy) {
      isBusy = false;
      return 'later';
    }
    heard.push(one);
    return 'taken';
  });
  isBusy = true;
  const late = launch('late');
  expect(await takeInstanceLock({ folder, launch: late })).toBeUndefined();
  expect(heard).toHaveLength(names.length);
  expect(heard.at(-1)).toEqual(late);

  await lock?.release();
  const next = await takeInstanceLock({ folder, launch: launch('next') });
  expect(next).toBeDefined();
  await next?.release();
});

test('a launch waits for an application that quits, and takes its place', async () => {
  const lock = await takeInstanceLock({ folder, launch: launch('first') });
  lock?.turnAway();
  const next = takeInstanceLock({ folder, launch: launch('next') });
  const isWaiting = sleep(200, 'waiting');
  expect(await Promise.race([next, isWaiting])).toBe('waiting');
  await lock?.release();
  expect(await next).toBeDefined();
  await (await next)?.release();
});

test('a holder that was killed leaves the lock to the next launch', async () => {
  const program = `const { takeInstanceLock } = await import(${JSON.stringify(import.meta.resolve('./instance-lock.ts'))});
    await takeInstanceLock(${JSON.stringify({ folder, launch: launch('first') })});
    console.log('locked'); setInterval(() => {}, 1000);`;
  const holder = spawn(process.execPath, ['--input-type=module', '--eval', program]);
  onTestFinished(() => void holder.kill('SIGKILL'));
  await once(holder.stdout, 'data');
  expect(await takeInstanceLock({ folder, launch: launch('second') })).toBeUndefined();
  holder.kill('SIGKILL');
  await once(holder, 'exit');
  const lock = await takeInstanceLock({ folder, launch: launch('third') });
  expect(lock).toBeDefined();
  await lock?.release();
});

test('a damaged lock file locks nobody out, and locks all the same', async () => {
  await writeFile(join(folder, 'instance.lock'), 'damaged '.repeat(500));
  const lock = await takeInstanceLock({ folder, launch: launch('first') });
  expect(lock).toBeDefined();
  expect(await takeInstanceLock({ folder, launch: launch('second') })).toBeUndefined();
  await lock?.release();
});

test('a folder too deep for a socket gets a new one at every start, where no other user can look', async () => {
  const deep = join(folder, 'deep'.repeat(30));
  const sockets = new Set<string>();
  for (const name of ['first', 'second']) {
    const lock = await takeInstanceLock({ folder: deep, launch: launch(name) });
    expect(await takeInstanceLock({ folder: deep, launch: launch('late') })).toBeUndefined();
    const socket = await readFile(join(deep, 'instance.address'), 'utf8');
    expect((await stat(dirname(socket))).mode & 0o077).toBe(0);
    await lock?.release();
    await expect(stat(dirname(socket))).rejects.toThrow('ENOENT');
    sockets.add(socket);
  }
  expect(sockets.size).toBe(2);
});
