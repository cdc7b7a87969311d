import type { SaidMessage } from '../conversation/sanitize-conversation.ts';
import type { Turn } from '../run/turn.ts';

/** What analytics knows a turn by. */
export interface TaskIdentity {
  /** ISO time. */
  readonly startedAt: string;
  readonly traceId: string;
  readonly turnKind: 'initial' | 'follow_up';
}

export function taskIdentity({ threadId }: Turn, conversation: readonly SaidMessage[]): TaskIdentity {
  const startedAt = new Date().toISOString();
  return {
    startedAt,
    traceId: `${threadId}:${startedAt}`,
    turnKind: conversation.some(({ role }) => role === 'user') ? 'follow_up' : 'initial',
  };
}
