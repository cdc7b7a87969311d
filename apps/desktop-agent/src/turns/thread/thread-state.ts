import type { PreparedChatAttachment } from '#shared/turns/attachments.ts';
import type { EvidenceCache, PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import type { Deed, TaskHistoryEntry } from '#shared/turns/history.ts';

/** A request that goes on once the person has signed in, also when they have asked for something else since. */
export interface SignInTask {
  /** The turn that asked for the sign-in. */
  readonly turnId: string;
  /** What that turn was asked, by which the button under its answer goes on. */
  readonly asked: string;
  readonly task: PendingTask;
  readonly attachments: readonly PreparedChatAttachment[];
}

/** What the next turn of a conversation must know of those before it. */
export interface ThreadState {
  attachments: PreparedChatAttachment[];
  /** The task that waits for the user. */
  pendingTask: PendingTask | null;
  /** The files that it works with, where no proposed step has them. */
  taskAttachments: readonly PreparedChatAttachment[];
  /** All that wait for a sign-in, the newest last. */
  signIns: readonly SignInTask[];
  /** What turns that broke off had begun to change. */
  deeds: readonly Deed[];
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
  loadSignIns?(threadId: string): Promise<readonly SignInTask[]>;
  loadHistory?(threadId: string): Promise<TaskHistoryEntry | null>;
  loadAttachments?(threadId: string): Promise<PreparedChatAttachment[]>;
}

export async function loadThreadState(threadId: string, sources: ThreadStateSources): Promise<ThreadState> {
  const [pendingTask, taskAttachments, signIns, evidence, history, attachments] = await Promise.all([
    sources.loadPendingTask?.(threadId),
    sources.loadTaskAttachments?.(threadId),
    sources.loadSignIns?.(threadId),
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
    signIns: signIns ?? [],
    deeds: history?.deeds ?? [],
    evidenceCache: evidence ?? execution?.evidenceCache ?? null,
    typedMessages: [],
  };
}
