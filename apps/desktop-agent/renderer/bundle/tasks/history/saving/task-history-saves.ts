import { membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { jsonText } from '#shared/contracts/routes.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import type { ApiRequest } from '../../../../contracts/globals/api.ts';

/** Saves tasks in the runtime, and knows which of them it has not got yet. `warn` is told of each of those once. */
export function createTaskHistorySaves(warn: (message: string) => void) {
  const pending = new Map<string, Promise<TaskHistoryEntry>>();
  const failed = new Set<string>();

  async function saveTaskHistory(apiRequest: ApiRequest, task: object): Promise<TaskHistoryEntry> {
    const taskId = textOf(membersOf(task).id);
    if (!taskId) throw new Error('Task history requires an id.');
    const save = saveAfter(pending.get(taskId), taskId, () => post(apiRequest, task));
    pending.set(taskId, save);
    try {
      return await save;
    } finally {
      if (pending.get(taskId) === save) pending.delete(taskId);
    }
  }

  /** An older state of a task must never reach the runtime after a newer one. */
  async function saveAfter(
    earlier: Promise<unknown> | undefined,
    taskId: string,
    save: () => Promise<TaskHistoryEntry>,
  ): Promise<TaskHistoryEntry> {
    await earlier?.catch(() => undefined);
    try {
      const saved = await save();
      failed.delete(taskId);
      return saved;
    } catch (failure) {
      if (!failed.has(taskId)) warn(`This task isn’t saved. ${errorMessage(failure)}`);
      failed.add(taskId);
      throw failure;
    }
  }

  return Object.freeze({
    saveTaskHistory,
    taskHistoryUnsaved: (taskId: string) => pending.has(taskId) || failed.has(taskId),
  });
}

async function post(apiRequest: ApiRequest, task: object): Promise<TaskHistoryEntry> {
  const response = await apiRequest('/api/task-history', {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: jsonText({ task }),
  });
  const reply = membersOf(await response.json());
  if (!response.ok || reply.ok !== true) {
    throw new Error(textOf(reply.error) || 'Could not save recent tasks.');
  }
  return reply.task as TaskHistoryEntry;
}
