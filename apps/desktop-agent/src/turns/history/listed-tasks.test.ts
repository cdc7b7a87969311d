import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';

import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import { createListedTasks } from './listed-tasks.ts';

test('a file is read once, and again when it has changed or could not be read', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'listed-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const write = (name: string, text = '') => writeFile(join(folder, name), text);
  const readTask = vi.fn(async (file: string) => ({ id: basename(file, '.json') }) as TaskHistoryEntry);
  const tasks = createListedTasks(folder, readTask);
  const list = async () => {
    readTask.mockClear();
    const listed = (await tasks.read()).map(({ summary }) => summary.id);
    const read = readTask.mock.calls.map(([file]) => basename(file, '.json'));
    return [listed.sort().join(), read.sort().join()];
  };

  expect(await list()).toEqual(['', '']);
  await Promise.all(['a.json', 'b.json', 'notes.txt'].map((name) => write(name)));
  await Promise.all([tasks.read(), tasks.read()]);
  expect(readTask).toHaveBeenCalledTimes(2);
  expect(await list()).toEqual(['a,b', '']);

  await write('b.json', 'changed');
  await write('c.json');
  expect(await list()).toEqual(['a,b,c', 'b,c']);
  await rm(join(folder, 'a.json'));
  expect(await list()).toEqual(['b,c', '']);

  await write('a.json');
  readTask.mockRejectedValueOnce(new Error('Busy.'));
  expect(await list()).toEqual(['b,c', 'a']);
  expect(await list()).toEqual(['a,b,c', 'a']);
});
