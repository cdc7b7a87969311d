import type { AgentTurnResult } from '#shared/turns/result.ts';
import type { ThreadState } from '../thread/thread-state.ts';

/**
 * What the next turn of the thread must know of this one. Small talk and side requests leave the waiting task alone: it
 * may have been decided meanwhile.
 */
export function threadPatch(
  result: AgentTurnResult,
): Partial<Pick<ThreadState, 'pendingTask' | 'evidenceCache'>> {
  const { ok, mode, status, pendingTask = null, execution } = result;
  const { relationship, refuses_pending: isRefused } = result.details?.data ?? {};
  const isWaiting = status === 'needs_input' || status === 'blocked';
  const isAside = mode === 'chat' || (relationship === 'related_request' && !(isWaiting && pendingTask));
  const evidenceCache = ok && execution?.evidenceCache;
  return {
    ...((!isAside || isRefused === true) && { pendingTask: isWaiting ? pendingTask : null }),
    ...(evidenceCache && { evidenceCache }),
  };
}
