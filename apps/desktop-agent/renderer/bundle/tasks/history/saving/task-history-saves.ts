import { membersOf, textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { jsonText } from '#shared/contracts/routes.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import type { ApiRequest } from '../../../../contracts/globals/api.ts';

const TRY_AGAIN_MS = 3_000;

/**
 * Saves tasks in the runtime, and knows which of them it has not got yet. `warn` is told of each of those once, and they
 * are tried again until they are saved: a full disk may have room by then.
 */
export function createTaskHistorySaves(warn: (message: string) => void) {
  const pending = new Map<string, Promise<TaskHistoryEntry>>();
  /** The newest state of each task that the runtime has refused. */
  const failed = new Map<string, object>();

  async function saveTaskHistory(
    apiRequest: ApiRequest,
    task: object,
    whenSaved = () => {},
  ): Promise<TaskHistoryEntry> {
    const taskId = textOf(membersOf(task).id);
    if (!taskId) throw new Error('Task history requires an id.');
    const save = saveAfter(pending.get(taskId), taskId, task, { apiRequest, whenSaved });
    pending.set(taskId, save);
    try {
      return await save;
    } finally {
      if (pending.get(taskId) === save) pending.delete(taskId);
    }
  }

  /** Saves a task after the save before it. An older state must never reach the runtime after a newer one. */
  async function saveAfter(
    earlier: Promise<unknown> | undefined,
    taskId: string,
    task: object,
    { apiRequest, whenSaved }: { apiRequest: ApiRequest; whenSaved: () => void },
  ): Promise<TaskHistoryEntry> {
    await earlier?.catch(() => undefined);
    try {
      const saved = await post(apiRequest, task);
      failed.delete(taskId);
      whenSaved();
      return saved;
    } catch (failure) {
      if (!failed.has(taskId)) warn(`This task isn’t saved. ${errorMessage(failure)}`);
      failed.set(taskId, task);
      setTimeout(() => {
        if (failed.get(taskId) === task && !pending.has(taskId))
          saveTaskHistory(apiRequest, task, whenSaved).catch(() => {});
      }, TRY_AGAIN_MS);
      throw failure;
    }
  }

  return Object.freeze({
    saveTaskHistory,
    taskHistoryUnsaved: (taskId: string) => pending.has(taskId) || failed.has(taskId),
    forgetUnsavedTasks: () => failed.clear(),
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
