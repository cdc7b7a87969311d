import { rm } from 'node:fs/promises';
import { join } from 'node:path';

import { updateVersionedStore } from '#common/storage/versioned-store.ts';
import { membersOf } from '#shared/checks.ts';
import type { TaskHistoryEntry, TaskHistorySummary } from '#shared/turns/history.ts';
import { canonicalSiteKey } from '#shared/web/site-key.ts';
import type { LabelForService } from '../../integrations/service-label.ts';
import { sanitizeTaskHistoryEntry } from '../redaction/task-history-entry.ts';
import {
  historyFile,
  historyFileStore,
  readAllTaskHistory,
  readSanitizedTaskHistory,
  validateTaskId,
} from './history-file.ts';
import { messagesWithResult } from './messages-with-result.ts';
import { type HistoryWriter, nextHistoryEntry } from './next-entry.ts';
import { byNewest, isTeachingTask, supersedingTypedTask } from './superseding-task.ts';
import { taskSiteKey, taskSummary } from './task-summary.ts';

/** The conversations of a profile, a file for each. */
export interface TaskHistory {
  /** Answers the entry as it is stored now, which may be a newer one. */
  saveTaskHistory(
    entry: TaskHistoryEntry,
    options?: Pick<HistoryWriter, 'preserveExecution'>,
  ): Promise<TaskHistoryEntry>;
  /**
   * Saves a turn that has ended. False when the history keeps a newer result. `isCurrentTurn` tells whether it is
   * still the last one begun in its thread.
   */
  saveFinishedTurn(entry: TaskHistoryEntry, isCurrentTurn: () => boolean): Promise<boolean>;
  /** Newest first; with a site key only the tasks of that site. */
  listTaskHistory(options?: { siteKey?: string }): Promise<TaskHistorySummary[]>;
  getTaskHistory(taskId: string): Promise<TaskHistoryEntry | null>;
  clearTaskHistory(): Promise<void>;
}

export interface TaskHistoryOptions {
  /** The profile's folder. */
  rootDir: string;
  labelForService: LabelForService;
}

export function createTaskHistory({ rootDir, labelForService }: TaskHistoryOptions): TaskHistory {
  const folder = join(rootDir, 'data', 'task-history');

  async function save(entry: TaskHistoryEntry, writer: () => HistoryWriter) {
    const file = historyFile(folder, membersOf(entry).id);
    const incoming = storableEntry(entry);
    let isSaved = false;
    const stored = await updateVersionedStore(file, historyFileStore, (document) => {
      const next = nextHistoryEntry(document.entry, incoming, writer());
      isSaved = next.result === incoming.result;
      return { entry: next };
    });
    return { isSaved, entry: stored.entry ?? incoming };
  }

  async function listTaskHistory({ siteKey = '' } = {}) {
    const tasks = await readAllTaskHistory(folder);
    return tasks
      .filter((task) => !supersedingTypedTask(task, tasks))
      .filter((task) => !siteKey || taskSiteKey(task) === siteKey)
      .sort(byNewest)
      .map(taskSummary);
  }

  async function getTaskHistory(taskId: string) {
    const task = await readSanitizedTaskHistory(historyFile(folder, taskId));
    if (!task) return null;
    const successor = isTeachingTask(task) && supersedingTypedTask(task, await readAllTaskHistory(folder));
    return withProviderLabel(successor || task);
  }

  /** What is stored names the service only by its id. */
  function withProviderLabel(task: TaskHistoryEntry): TaskHistoryEntry {
    const execution = membersOf(membersOf(task.result).execution);
    const { reason, provider, providerLabel } = execution;
    if (reason !== 'provider_connection_required' || !provider || providerLabel) return task;
    const labelled = { ...execution, providerLabel: labelForService(provider) };
    return { ...task, result: { ...task.result, execution: labelled } as TaskHistoryEntry['result'] };
  }

  return Object.freeze({
    saveTaskHistory: async (entry, options) => (await save(entry, () => options ?? {})).entry,
    async saveFinishedTurn(entry, isCurrentTurn) {
      return (await save(entry, () => ({ isCurrentTurn: isCurrentTurn() }))).isSaved;
    },
    listTaskHistory,
    getTaskHistory,
    clearTaskHistory: () => rm(folder, { recursive: true, force: true, maxRetries: 3 }),
  } satisfies TaskHistory);
}

function storableEntry(entry: TaskHistoryEntry): TaskHistoryEntry {
  const browserContext = entry.browserContext ?? null;
  return sanitizeTaskHistoryEntry({
    ...entry,
    id: validateTaskId(entry.id),
    browserContext,
    browserSiteKey: canonicalSiteKey(browserContext?.url),
    messages: messagesWithResult(entry.messages, entry.result),
  });
}
