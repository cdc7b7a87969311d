import { type Schedule, scheduleQuietly } from '#common/schedule.ts';
import type { AgentTurnStream } from '#shared/turns/running.ts';
import { createThreadTurns } from './thread-turns.ts';

type StreamFields = Partial<Omit<AgentTurnStream, 'streamTurnId'>>;

export interface AgentTurnStreamStore {
  start(threadId: string, turnId: string, fields?: StreamFields): void;
  /** Replaces the whole record. */
  update(threadId: string, turnId: string, fields: StreamFields): void;
  /** The record stays readable for a while, for a page that missed the end. */
  complete(threadId: string, turnId: string, fields: StreamFields): void;
  discard(threadId: string, turnId: string): boolean;
  /** Without a turn id: of the thread's latest turn. */
  get(threadId: string, turnId?: string | null): StreamRecord | null;
}

type StreamRecord = Partial<AgentTurnStream> & { streamTurnId: string };

/** Holds the answer text of every turn so far, for pages that missed the pushed pieces. */
export function createAgentTurnStreamStore(
  options: { expiryMs?: number; schedule?: Schedule } = {},
): AgentTurnStreamStore {
  const { expiryMs = 60_000, schedule = scheduleQuietly } = options;
  const streams = createThreadTurns<StreamRecord>();

  function start(threadId: string, turnId: string, fields: StreamFields = {}) {
    streams.start(threadId, turnId, { text: '', done: false, ...fields, streamTurnId: turnId });
  }

  function update(threadId: string, turnId: string, fields: StreamFields) {
    streams.set(threadId, turnId, { ...fields, streamTurnId: turnId });
  }

  function complete(threadId: string, turnId: string, fields: StreamFields) {
    const stream = { ...fields, streamTurnId: turnId, done: true };
    streams.set(threadId, turnId, stream);
    schedule(() => {
      if (streams.get(threadId, turnId) === stream) streams.remove(threadId, turnId);
    }, expiryMs);
  }

  return Object.freeze({ complete, discard: streams.remove, get: streams.get, start, update });
}
