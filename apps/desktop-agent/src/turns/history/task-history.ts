import { rm } from 'node:fs/promises';
import { join } from 'node:path';

import { updateVersionedStore } from '#common/storage/versioned-store.ts';
import { isRecord, membersOf } from '#shared/checks.ts';
import type { ConversationChange, TaskHistoryEntry, TaskHistorySummary } from '#shared/turns/history.ts';
import { canonicalSiteKey } from '#shared/web/site-key.ts';
import type { LabelForService } from '../../hosted/policy/service-label.ts';
import { invalidRequest } from '../../runtime/request-errors.ts';
import { sanitizeTaskHistoryEntry } from '../redaction/task-history-entry.ts';
import { historyFile, historyFileStore, readSanitizedTaskHistory, validateTaskId } from './history-file.ts';
import { createListedTasks } from './listed-tasks.ts';
import { messagesWithResult } from './messages-with-result.ts';
import { type HistoryWriter, nextHistoryEntry } from './next-entry.ts';
import { byNewest, supersedingTypedTask } from './superseding-task.ts';
import { taskKind } from './task-kind.ts';

/** The conversations of a profile, a file for each. */
export interface TaskHistory {
  /** Saves a conversation. Gives the entry as it is stored now, which may be a newer one. */
  saveTaskHistory(
    entry: TaskHistoryEntry,
    options?: Pick<HistoryWriter, 'preserveExecution'>,
  ): Promise<TaskHistoryEntry>;
  /**
   * Saves a turn that has ended. False when the history keeps a newer result. `isCurrentTurn` tells whether it is
   * still the last one begun in its thread.
   */
  saveFinishedTurn(entry: TaskHistoryEntry, isCurrentTurn: () => boolean): Promise<boolean>;
  /**
   * Changes what is stored, for what becomes of a task beside its turns. Null leaves it as it is. Who raises the revision
   * has added to the conversation, and all windows are told.
   */
  changeTaskHistory(
    taskId: string,
    change: (entry: TaskHistoryEntry) => TaskHistoryEntry | null,
  ): Promise<void>;
  /** Newest first; with a site key only the tasks of that site. */
  listTaskHistory(options?: { siteKey?: string }): Promise<Readonly<TaskHistorySummary>[]>;
  getTaskHistory(taskId: string): Promise<TaskHistoryEntry | null>;
  clearTaskHistory(): Promise<void>;
}

export interface TaskHistoryOptions {
  /** The profile's folder. */
  rootDir: string;
  labelForService: LabelForService;
  /** Told of every save, so that whoever shows the conversation can catch up. */
  announce?: (change: ConversationChange) => void;
}

export function createTaskHistory({ rootDir, labelForService, announce }: TaskHistoryOptions): TaskHistory {
  const folder = join(rootDir, 'data', 'task-history');
  const listedTasks = createListedTasks(folder, readSanitizedTaskHistory);

  async function save(entry: TaskHistoryEntry, writer: () => HistoryWriter, isFinishedTurn = false) {
    const file = historyFile(folder, membersOf(entry).id);
    const incoming = storableEntry(entry, isFinishedTurn);
    let isSaved = false;
    const stored = await updateVersionedStore(file, historyFileStore, (document) => {
      const next = nextHistoryEntry(document.entry, incoming, writer());
      isSaved = next.result === incoming.result;
      return { entry: document.entry ? { ...next, deeds: document.entry.deeds } : next };
    });
    const saved = stored.entry ?? incoming;
    tell(saved);
    return { isSaved, entry: saved };
  }

  const tell = ({ id, revision, updatedAt }: TaskHistoryEntry) =>
    announce?.({ taskId: id, revision, updatedAt });

  async function changeTaskHistory(
    taskId: string,
    change: (entry: TaskHistoryEntry) => TaskHistoryEntry | null,
  ): Promise<void> {
    const file = historyFile(folder, taskId);
    if (!(await readSanitizedTaskHistory(file))) return;
    let isAddedTo = false;
    const stored = await updateVersionedStore(file, historyFileStore, ({ entry }) => {
      const changed = entry && change(entry);
      isAddedTo = Boolean(changed) && changed?.revision !== entry?.revision;
      return { entry: changed ? storableEntry(changed) : entry };
    });
    if (isAddedTo && stored.entry) tell(stored.entry);
  }

  async function listTaskHistory({ siteKey = '' } = {}) {
    const tasks = await listedTasks.read();
    return tasks
      .filter((task) => !supersedingTypedTask(task, tasks))
      .map(({ summary }) => summary)
      .filter(({ browserSiteKey }) => !siteKey || browserSiteKey === siteKey)
      .sort(byNewest);
  }

  async function getTaskHistory(taskId: string) {
    const file = historyFile(folder, taskId);
    const task = await readSanitizedTaskHistory(file);
    if (!task) return null;
    const successor = taskKind(task) === 'teaching' && (await successorOf(file));
    return withProviderLabel(successor || task);
  }

  async function successorOf(file: string) {
    const tasks = await listedTasks.read();
    const task = tasks.find((listed) => listed.file === file);
    const successor = task && supersedingTypedTask(task, tasks);
    return successor ? readSanitizedTaskHistory(successor.file) : null;
  }

  /** A saved task with the name of its service. What is stored names that only by its id. */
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
      return (await save(entry, () => ({ isCurrentTurn: isCurrentTurn() }), true)).isSaved;
    },
    changeTaskHistory,
    listTaskHistory,
    getTaskHistory,
    clearTaskHistory: () => rm(folder, { recursive: true, force: true, maxRetries: 3 }),
  } satisfies TaskHistory);
}

const isText = (value: unknown) => typeof value === 'string';
const isTextOrAbsent = (value: unknown) => value === undefined || value === null || isText(value);

/** The members that lists and later saves work with: one of another type would break them for good. Any may be left out. */
const MEMBER_CHECKS: Readonly<Record<string, (value: unknown) => boolean>> = {
  title: isText,
  command: isText,
  startedAt: isText,
  updatedAt: isText,
  lastTurnId: isText,
  revision: Number.isFinite,
  browserContext: (context) => isRecord(context) && isTextOrAbsent(context.url),
  result: (result) => isRecord(result) && isTextOrAbsent(result.assistantMessage),
  messages: (list) =>
    Array.isArray(list) && list.every((message) => isRecord(message) && isTextOrAbsent(message.text)),
} satisfies {
  [Name in keyof TaskHistoryEntry as string extends Name ? never : Name]?: (value: unknown) => boolean;
};

function storableEntry(entry: TaskHistoryEntry, isFinishedTurn = false): TaskHistoryEntry {
  for (const [name, isValid] of Object.entries(MEMBER_CHECKS)) {
    const value = membersOf<unknown>(entry)[name];
    if (value !== undefined && value !== null && !isValid(value))
      throw invalidRequest(`Invalid task history ${name}.`);
  }
  const browserContext = entry.browserContext ?? null;
  return sanitizeTaskHistoryEntry({
    ...entry,
    id: validateTaskId(entry.id),
    browserContext,
    browserSiteKey: canonicalSiteKey(browserContext?.url),
    messages: messagesWithResult(entry.messages, entry.result, isFinishedTurn),
  });
}
