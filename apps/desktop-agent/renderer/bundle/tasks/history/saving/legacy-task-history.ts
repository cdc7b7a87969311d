import { isRecord, listOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { ApiRequest } from '../../../../contracts/globals/api.ts';
import type { TaskHistoryMenuFeature } from '../../../../contracts/tasks/conversation/task-history-menu.ts';

const KEY = 'orvan.taskHistory.v1';

/** The tasks that an older version kept in the page's own storage. */
export function readLegacyTaskHistory(): unknown[] {
  return listOf(parseJson(localStorage.getItem(KEY) ?? ''));
}

/**
 * Hands the tasks that earlier versions kept in the page to the runtime. Those that it did not take stay where they
 * are, for the next time.
 */
export async function migrateLegacyTaskHistory(
  apiRequest: ApiRequest,
  save: TaskHistoryMenuFeature['saveTaskHistory'],
): Promise<void> {
  const entries = readLegacyTaskHistory().filter(isRecord);
  if (entries.length === 0) return;
  const saves = await Promise.allSettled(entries.map((entry) => save(apiRequest, entry)));
  const left = entries.filter((_entry, index) => saves[index]?.status === 'rejected');
  if (left.length > 0) localStorage.setItem(KEY, JSON.stringify(left));
  else localStorage.removeItem(KEY);
}
