import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { membersOf } from '#shared/checks.ts';

import { retryWhileBusy } from './atomic-write.ts';
import { onDamage } from './damage-reports.ts';
import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
  writeVersionedStore,
} from './versioned-store.ts';

interface Notes {
  notes: string[];
}

const options: VersionedStoreOptions<Notes> = {
  version: 2,
  holds: null,
  createDefault: () => ({ notes: [] }),
  migrate: (document, from) => (from < 2 ? { notes: membersOf<unknown>(document).entries } : document),
  validate: ({ notes }) => {
    if (!Array.isArray(notes)) throw new Error('Notes must be a list.');
  },
};

let folder: string;
let file: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'store-'));
  file = join(folder, 'data', 'notes.json');
  await mkdir(join(folder, 'data'));
});

afterEach(() => rm(folder, { recursive: true, force: true }));

const filesBeside = async () => (await readdir(join(folder, 'data'))).sort();
const add = (note: string) =>
  updateVersionedStore(file, options, ({ notes }) => ({ notes: [...notes, note] }));

test('a missing file reads as a default of its own and stays missing', async () => {
  const first = await readVersionedStore(file, options);
  first.notes.push('mine');
  expect(await readVersionedStore(file, options)).toEqual({ notes: [], version: 2 });
  expect(await filesBeside()).toEqual([]);
});

test('a written file is readable text for its owner alone', async () => {
  const value = { notes: ['a'] };
  expect(await writeVersionedStore(file, value, options)).toEqual({ notes: ['a'], version: 2 });
  expect(value).toEqual({ notes: ['a'] });
  expect(await readFile(file, 'utf8')).toBe('{\n  "notes": [\n    "a"\n  ],\n  "version": 2\n}\n');
  expect((await stat(file)).mode & 0o777).toBe(0o600);
});

test('a hundred writers at once lose nothing', async () => {
  const names = Array.from({ length: 100 }, (_, index) => `note ${index}`);
  await Promise.all(names.map(add));
  expect((await readVersionedStore(file, options)).notes).toEqual(names);
  expect(await filesBeside()).toEqual(['notes.json']);
});

test('a failed update changes nothing and holds nobody up', async () => {
  await add('kept');
  const refused = [
    updateVersionedStore(file, options, () => Promise.reject(new Error('no'))),
    updateVersionedStore(file, options, () => null as never),
    updateVersionedStore(file, options, () => ({ notes: 'text' }) as never),
  ];
  const next = add('next');
  const outcomes = await Promise.allSettled(refused);
  expect(outcomes.map((outcome) => outcome.status === 'rejected' && outcome.reason.message)).toEqual([
    'no',
    'Store update must return an object.',
    'Notes must be a list.',
  ]);
  expect((await next).notes).toEqual(['kept', 'next']);
});

describe('a damaged file', () => {
  test.each([
    ['empty', ''],
    ['cut short', '{"version":2,"notes":["a"'],
    ['null', 'null'],
    ['refused by the store', '{"version":2,"notes":5}'],
  ])('(%s) is set aside, and the next write starts afresh', async (_, text) => {
    await writeFile(file, text);
    expect((await readVersionedStore(file, options)).notes).toEqual([]);
    const [aside] = await filesBeside();
    expect(aside).toMatch(/^notes\.json\.corrupt-\d+$/);
    expect(await readFile(join(folder, 'data', aside!), 'utf8')).toBe(text);

    await add('new');
    expect((await readVersionedStore(file, options)).notes).toEqual(['new']);
  });

  test('costs nothing where a copy is kept, and everything only when both are damaged', async () => {
    const heard = vi.fn();
    onDamage(heard);
    const copied: typeof options = { ...options, holds: 'todos', keepsCopy: true };
    await writeVersionedStore(file, { notes: ['removed'] }, copied);
    await writeVersionedStore(file, { notes: ['mine'] }, copied);
    expect(await readFile(`${file}.copy`, 'utf8')).not.toContain('removed');
    await writeFile(file, '');
    const add = ({ notes }: Notes) => ({ notes: [...notes, 'next'] });
    expect((await updateVersionedStore(file, copied, add)).notes).toEqual(['mine', 'next']);
    expect(heard).not.toHaveBeenCalled();

    await writeFile(file, '');
    await writeFile(`${file}.copy`, '');
    expect((await readVersionedStore(file, copied)).notes).toEqual([]);
    expect(heard).toHaveBeenCalledExactlyOnceWith('todos');
  });

  test('is never confused with the sound one written while it was read', async () => {
    await writeFile(file, '{"version":2,"notes":5}');
    const whileAnotherWrites: typeof options = {
      ...options,
      validate(document) {
        if (!Array.isArray(document.notes)) writeFileSync(file, '{"version":2,"notes":["fresh"]}');
        options.validate?.(document);
      },
    };
    expect((await readVersionedStore(file, whileAnotherWrites)).notes).toEqual(['fresh']);
    expect(await filesBeside()).toEqual(['notes.json']);
  });
});

describe('a file of another version', () => {
  test('is migrated on every read until it is written, with one backup of its first state', async () => {
    const backup = `${file}.backup-v0-to-v2`;
    await writeFile(file, '{"entries":["old"]}');
    expect(await readVersionedStore(file, options)).toEqual({ notes: ['old'], version: 2 });
    expect(await readFile(file, 'utf8')).toBe('{"entries":["old"]}');

    await writeFile(file, '{"entries":["older"]}');
    expect((await add('new')).notes).toEqual(['older', 'new']);
    expect(await readFile(backup, 'utf8')).toBe('{"entries":["old"]}');
  });

  test.each([
    ['{"version":3,"notes":[]}', 'Store version 3 is newer than supported version 2.'],
    ['{"version":1}', 'Store migration from version 1 to 2 failed. The original data was preserved.'],
  ])('that cannot be used stays as it is: %s', async (text, message) => {
    await writeFile(file, text);
    await expect(readVersionedStore(file, options)).rejects.toThrow(message);
    await expect(add('new')).rejects.toThrow(message);
    expect(await readFile(file, 'utf8')).toBe(text);
  });
});

test('a file that cannot be replaced keeps its contents and leaves nothing beside it', async () => {
  await mkdir(file);
  await expect(writeVersionedStore(file, { notes: [] }, options)).rejects.toThrow();
  expect(await filesBeside()).toEqual(['notes.json']);
});

test('moving a file waits while the system holds it, but not for ever', async () => {
  const waits: number[] = [];
  const wait = async (ms: number) => waits.push(ms);
  const failing = (code: string, times: number) => async () => {
    if (times-- > 0) throw Object.assign(new Error(code), { code });
  };

  await retryWhileBusy(failing('EBUSY', 3), wait);
  expect(waits.splice(0)).toEqual([25, 50, 100]);
  await expect(retryWhileBusy(failing('EPERM', 6), wait)).rejects.toThrow('EPERM');
  expect(waits.splice(0)).toEqual([25, 50, 100, 200, 400]);
  await expect(retryWhileBusy(failing('ENOSPC', 1), wait)).rejects.toThrow('ENOSPC');
  expect(waits).toEqual([]);
});

test('a process killed at any moment leaves a whole file', async () => {
  const store = JSON.stringify(new URL('./versioned-store.ts', import.meta.url).href);
  const writer = `
    import { updateVersionedStore } from ${store};
    const grow = ({ round = 0 }) => ({ round: round + 1, rows: Array(20_000).fill(round + 1) });
    for (;;) {
      const { round } = await updateVersionedStore(process.argv[1], { version: 1 }, grow);
      if (round % 5 === 1) process.stdout.write('.');
    }`;

  async function killOnce(target: string, delay: number) {
    const child: ChildProcess = spawn(process.execPath, ['--input-type=module', '--eval', writer, target], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    await once(child.stdout!, 'data');
    await sleep(delay);
    child.kill('SIGKILL');
    await once(child, 'exit');
  }

  const lanes = Array.from({ length: 4 }, async (_, lane) => {
    const target = join(folder, `lane-${lane}`, 'rows.json');
    let last = 0;
    for (let kill = 0; kill < 5; kill++) {
      await killOnce(target, Math.random() * 12);
      const { round, rows } = JSON.parse(await readFile(target, 'utf8'));
      expect(rows.length).toBe(20_000);
      expect(rows.every((row: number) => row === round)).toBe(true);
      expect(round).toBeGreaterThan(last);
      last = round;
    }
  });
  await Promise.all(lanes);
});
