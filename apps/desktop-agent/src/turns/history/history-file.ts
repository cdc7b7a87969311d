import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';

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
  keepsCopy: true,
  createDefault: () => ({ entry: null }),
  // Reads an early file, which held the bare entry.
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
  const sanitized = sanitizeTaskHistoryEntry(entry);
  if (isDeepStrictEqual(sanitized, entry)) return entry;

  await updateVersionedStore(file, historyFileStore, (document) =>
    // A save that came in between has been sanitised itself.
    isDeepStrictEqual(document.entry, entry) ? { entry: sanitized } : document,
  );
  return sanitized;
}
