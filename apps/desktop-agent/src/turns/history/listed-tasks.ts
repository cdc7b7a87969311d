import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';

import type { TaskHistoryEntry, TaskHistorySummary } from '#shared/turns/history.ts';
import { type TaskKind, taskKind } from './task-kind.ts';
import { taskSummary } from './task-summary.ts';

/** What lists need to know of a saved task. */
export interface ListedTask {
  readonly file: string;
  readonly summary: Readonly<TaskHistorySummary>;
  readonly kind: TaskKind;
}

export interface ListedTasks {
  /** In the order of the folder, without what cannot be read. */
  read(): Promise<ListedTask[]>;
}

interface KnownFile {
  readonly state: string;
  readonly task: Promise<ListedTask | null>;
}

/**
 * How many files are looked at together. Looking at one takes next to no time, reading one a millisecond in
 * which nothing else is done.
 */
const LOOKS_AT_ONCE = 64;
const READS_AT_ONCE = 4;

/**
 * Keeps in memory what lists show of each task, because a long history takes seconds to read. Each list looks at the
 * files, whoever wrote or deleted them, and reads those that have changed.
 */
export function createListedTasks(
  folder: string,
  readTask: (file: string) => Promise<TaskHistoryEntry | null>,
): ListedTasks {
  const known = new Map<string, KnownFile>();

  async function read() {
    const names = await readdir(folder).catch(() => []);
    const files = names.filter((name) => name.endsWith('.json')).map((name) => join(folder, name));
    forgetAllBut(new Set(files));
    const states = await inBatches(files, LOOKS_AT_ONCE, fileState);
    const tasks = await inBatches(files, READS_AT_ONCE, (file, index) => taskIn(file, states[index]));
    return tasks.filter((task) => task !== null);
  }

  function forgetAllBut(files: ReadonlySet<string>) {
    for (const file of known.keys()) {
      if (!files.has(file)) known.delete(file);
    }
  }

  async function taskIn(file: string, state: string | null | undefined) {
    if (!state) return null;
    const before = known.get(file);
    if (before?.state === state) return before.task;

    const task = readTask(file)
      .then((entry) => entry && { file, summary: taskSummary(entry), kind: taskKind(entry) })
      .catch(() => {
        // It may be readable next time.
        known.delete(file);
        return null;
      });
    known.set(file, { state, task });
    return task;
  }

  return Object.freeze({ read });
}

/**
 * The state of a file. It is another one after every write, since each write puts a new file in place. Null
 * when the file is gone.
 */
async function fileState(file: string): Promise<string | null> {
  const found = await stat(file).catch(() => null);
  return found && `${found.ino} ${found.size} ${found.mtimeMs}`;
}

async function inBatches<Item, Result>(
  items: readonly Item[],
  size: number,
  work: (item: Item, index: number) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  for (let start = 0; start < items.length; start += size) {
    const batch = items.slice(start, start + size);
    results.push(...(await Promise.all(batch.map((item, index) => work(item, start + index)))));
  }
  return results;
}
