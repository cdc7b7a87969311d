import { readdir } from 'node:fs/promises';
import { join } from 'node:path';

import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import { sanitizeTaskHistoryEntry } from '../redaction/task-history-entry.ts';
import { validateThreadId } from '../thread/thread-id.ts';

export const historyFileStore: VersionedStoreOptions<{ entry: TaskHistoryEntry | null }> = {
  version: 1,
  holds: 'tasks',
  createDefault: () => ({ entry: null }),
  // Early files held the bare entry.
  migrate: (document) => ('entry' in document ? document : { entry: document }),
  validate: ({ entry }) => {
    if (typeof entry !== 'object' || Array.isArray(entry)) throw new Error('Task history entry is invalid.');
  },
};

export function historyFile(folder: string, taskId: unknown): string {
  return join(folder, `${validateTaskId(taskId)}.json`);
}

export function validateTaskId(taskId: unknown): string {
  return validateThreadId(taskId, 'Invalid task history id.');
}

/** The file's entry in the form in which it may be stored today; what was stored before is brought to it. */
export async function readSanitizedTaskHistory(file: string): Promise<TaskHistoryEntry | null> {
  const { entry } = await readVersionedStore(file, historyFileStore);
  if (!entry) return null;
  const read = JSON.stringify(entry);
  const sanitized = sanitizeTaskHistoryEntry(entry);
  if (JSON.stringify(sanitized) === read) return entry;

  await updateVersionedStore(file, historyFileStore, (document) =>
    // A save that came in between has been sanitised itself.
    JSON.stringify(document.entry) === read ? { entry: sanitized } : document,
  );
  return sanitized;
}

/** So many that a long history neither waits for each file nor opens them all at once. */
const FILES_AT_ONCE = 64;

/** Leaves out what cannot be read. */
export async function readAllTaskHistory(folder: string): Promise<TaskHistoryEntry[]> {
  const names = await readdir(folder).catch(() => []);
  const files = names.filter((name) => name.endsWith('.json')).map((name) => join(folder, name));
  const entries: (TaskHistoryEntry | null)[] = [];
  for (let start = 0; start < files.length; start += FILES_AT_ONCE) {
    const some = files.slice(start, start + FILES_AT_ONCE);
    entries.push(
      ...(await Promise.all(some.map((file) => readSanitizedTaskHistory(file).catch(() => null)))),
    );
  }
  return entries.filter((entry) => entry !== null);
}
