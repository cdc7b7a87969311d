import { scheduleQuietly } from '#common/schedule.ts';
import { logFailure } from '#common/storage/storage-trouble.ts';
import type { RuntimeServices } from '../../runtime/services.ts';

const KEPT_EVERY_MS = 1_000;

/** Saves an answer while it grows. */
export type KeepDraft = (threadId: string, turnId: string) => (text: string) => void;

/**
 * Saves answers while they are written. Whoever quits in the middle of one finds all of it again, and after a crash all
 * but its last second.
 */
export function createDraftKeeper({
  taskHistory,
  backgroundJobs,
  onStop,
}: Pick<RuntimeServices, 'taskHistory' | 'backgroundJobs' | 'onStop'>): KeepDraft {
  const due = new Set<() => Promise<void>>();
  onStop(() => void backgroundJobs.enqueue([...due]));

  return (threadId, turnId) => {
    let text = '';

    async function keep(): Promise<void> {
      if (!due.delete(keep)) return;
      await taskHistory
        .changeTaskHistory(threadId, (entry) => {
          const isAtWork = entry.lastTurnId === turnId && entry.result?.status === 'working';
          return isAtWork ? { ...entry, draft: { turnId, text } } : null;
        })
        .catch(logFailure);
    }

    return (written) => {
      text = written;
      if (due.has(keep)) return;
      due.add(keep);
      scheduleQuietly(() => void keep(), KEPT_EVERY_MS);
    };
  };
}
