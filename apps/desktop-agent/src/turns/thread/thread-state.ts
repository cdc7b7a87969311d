import type { PreparedChatAttachment } from '#shared/turns/attachments.ts';
import type { EvidenceCache, PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';

/** What the next turn of a conversation must know of those before it. */
export interface ThreadState {
  attachments: PreparedChatAttachment[];
  /** The task that waits for the user. */
  pendingTask: PendingTask | null;
  /** The files that it works with, where no proposed step has them. */
  taskAttachments: readonly PreparedChatAttachment[];
  /** What the last completed task saw. */
  evidenceCache: EvidenceCache | null;
  /** Messages with secrets, as they were typed. They are never written down. */
  typedMessages: readonly string[];
}

/** Where a thread's state lies when it isn't in memory; a private thread's lies nowhere else. */
export interface ThreadStateSources {
  loadEvidence?(threadId: string): Promise<EvidenceCache | null>;
  /** Undefined when none was ever kept by itself: then the history of earlier versions tells. */
  loadPendingTask?(threadId: string): Promise<PendingTask | null | undefined>;
  loadTaskAttachments?(threadId: string): Promise<readonly PreparedChatAttachment[]>;
  loadHistory?(threadId: string): Promise<TaskHistoryEntry | null>;
  loadAttachments?(threadId: string): Promise<PreparedChatAttachment[]>;
}

export async function loadThreadState(threadId: string, sources: ThreadStateSources): Promise<ThreadState> {
  const [pendingTask, taskAttachments, evidence, history, attachments] = await Promise.all([
    sources.loadPendingTask?.(threadId),
    sources.loadTaskAttachments?.(threadId),
    sources.loadEvidence?.(threadId),
    sources.loadHistory?.(threadId),
    sources.loadAttachments?.(threadId),
  ]);
  const result = history?.result;
  const isWaiting = result?.status === 'needs_input' || result?.status === 'blocked';
  const execution = result?.execution as TaskExecution | null | undefined;
  const keptInHistory = (isWaiting && result.pendingTask) || null;
  return {
    attachments: attachments ?? [],
    pendingTask: pendingTask === undefined ? keptInHistory : pendingTask,
    taskAttachments: taskAttachments ?? [],
    evidenceCache: evidence ?? execution?.evidenceCache ?? null,
    typedMessages: [],
  };
}
