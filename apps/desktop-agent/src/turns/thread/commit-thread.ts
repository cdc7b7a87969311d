import { logFailure } from '#common/storage/storage-trouble.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import { writeEvidenceCache } from '../../storage/evidence-cache.ts';
import type { ThreadState } from './thread-state.ts';
import type { TurnHandle } from './thread-state-store.ts';

/** Leaves a thread as its next turn must find it, also after a restart; a private one only in memory. */
export function commitThread(
  thread: TurnHandle,
  patch: Partial<ThreadState>,
  { threadId, privateSession }: { readonly threadId: string; readonly privateSession: boolean },
  { rootDir, proposals }: Pick<RuntimeServices, 'rootDir' | 'proposals'>,
): Promise<boolean> {
  return thread.commit(patch, async ({ evidenceCache, pendingTask, taskAttachments, signIns }) => {
    if (privateSession) return;
    if (evidenceCache) await writeEvidenceCache(rootDir, evidenceCache, threadId).catch(() => {});
    if (pendingTask !== undefined)
      await proposals.keepPendingTask(threadId, pendingTask, taskAttachments).catch(logFailure);
    if (signIns) await proposals.keepSignIns(threadId, signIns).catch(logFailure);
  });
}
