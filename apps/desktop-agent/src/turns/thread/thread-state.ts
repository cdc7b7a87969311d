import type { PreparedChatAttachment } from '#shared/turns/attachments.ts';
import type { EvidenceCache, PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';

/** What the next turn of a conversation must know of those before it. */
export interface ThreadState {
  attachments: PreparedChatAttachment[];
  /** The task that waits for the user. */
  pendingTask: PendingTask | null;
  /** What the last completed task saw. */
  evidenceCache: EvidenceCache | null;
}

/** Where a thread's state lies when it isn't in memory; a private thread's lies nowhere else. */
export interface ThreadStateSources {
  loadEvidence?(threadId: string): Promise<EvidenceCache | null>;
  loadHistory?(threadId: string): Promise<TaskHistoryEntry | null>;
  loadAttachments?(threadId: string): Promise<PreparedChatAttachment[]>;
}

export async function loadThreadState(threadId: string, sources: ThreadStateSources): Promise<ThreadState> {
  const [evidence, history, attachments] = await Promise.all([
    sources.loadEvidence?.(threadId),
    sources.loadHistory?.(threadId),
    sources.loadAttachments?.(threadId),
  ]);
  const result = history?.result;
  const isWaiting = result?.status === 'needs_input' || result?.status === 'blocked';
  const execution = result?.execution as TaskExecution | null | undefined;
  return {
    attachments: attachments ?? [],
    pendingTask: (isWaiting && result.pendingTask) || null,
    evidenceCache: evidence ?? execution?.evidenceCache ?? null,
  };
}
