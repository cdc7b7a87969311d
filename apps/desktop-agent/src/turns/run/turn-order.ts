import type { TurnRequest } from '../inputs/turn-request.ts';

/** A turn's place in its conversation. */
export interface TurnPlace {
  /** Resolves once the turn may begin. Undefined when it may at once. */
  readonly isFree: Promise<unknown> | undefined;
  /** Gives the place up, because the turn has settled. */
  leave(): void;
}

interface StandingTurn {
  readonly isSpoken: boolean;
  readonly settled: Promise<void>;
}

/**
 * Has spoken turns of a conversation wait for others, and others for them. Pages keep what is typed until the turn
 * before it has ended, but nobody keeps what is spoken: planned beside another message, neither would know of the
 * other, and what waits for approval would stand there twice.
 */
export function createTurnOrder() {
  const threads = new Map<string, Set<StandingTurn>>();

  return (request: TurnRequest): TurnPlace => {
    const { threadId } = request;
    const isSpoken = request.entrySurface === 'voice_mode' || request.responseMode === 'voice';
    const { promise: settled, resolve: settle } = Promise.withResolvers<void>();
    const turn = { isSpoken, settled };
    const standing = threads.get(threadId) ?? new Set();
    const earlier = [...standing].filter((other) => isSpoken || other.isSpoken);
    threads.set(threadId, standing.add(turn));
    return {
      isFree: earlier.length > 0 ? Promise.all(earlier.map((other) => other.settled)) : undefined,
      leave() {
        standing.delete(turn);
        if (standing.size === 0 && threads.get(threadId) === standing) threads.delete(threadId);
        settle();
      },
    };
  };
}
