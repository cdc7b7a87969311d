import type { PendingTask } from '#shared/turns/execution.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { ThreadState } from '../thread/thread-state.ts';

type ThreadPatch = Pick<ThreadState, 'pendingTask'> & Partial<Pick<ThreadState, 'evidenceCache'>>;

/** What the next turn of the thread must know of this one. Small talk leaves a waiting task waiting. */
export function threadPatch(result: AgentTurnResult, waiting: PendingTask | null): ThreadPatch {
  const { ok, mode, status, pendingTask = null, execution } = result;
  const isWaiting = status === 'needs_input' || status === 'blocked';
  const evidenceCache = ok && execution?.evidenceCache;
  return {
    pendingTask: mode === 'chat' ? waiting : isWaiting ? pendingTask : null,
    ...(evidenceCache && { evidenceCache }),
  };
}
