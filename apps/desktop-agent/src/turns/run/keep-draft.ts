import { scheduleQuietly } from '#common/schedule.ts';
import { logFailure } from '#common/storage/storage-trouble.ts';
import type { TaskHistory } from '../history/task-history.ts';

const KEPT_EVERY_MS = 1_000;

/** Saves an answer while it grows, so that quitting in the middle loses at most its last second. */
export function createDraftKeeper(
  threadId: string,
  turnId: string,
  { changeTaskHistory }: Pick<TaskHistory, 'changeTaskHistory'>,
): (text: string) => void {
  let text = '';
  let isDue = false;

  function keep(): void {
    isDue = false;
    changeTaskHistory(threadId, (entry) => {
      const isAtWork = entry.lastTurnId === turnId && entry.result?.status === 'working';
      return isAtWork ? { ...entry, draft: { turnId, text } } : null;
    }).catch(logFailure);
  }

  return (written) => {
    text = written;
    if (isDue) return;
    isDue = true;
    scheduleQuietly(keep, KEPT_EVERY_MS);
  };
}
