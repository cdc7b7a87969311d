import type { SaidMessage } from '#shared/turns/history.ts';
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
  // The page sends the conversation as it shows it, with the message that this turn answers at its end.
  const before = conversation.at(-1)?.role === 'user' ? conversation.slice(0, -1) : conversation;
  return {
    startedAt,
    traceId: `${threadId}:${startedAt}`,
    turnKind: before.some(({ role }) => role === 'user') ? 'follow_up' : 'initial',
  };
}
