import { setTimeout as sleep } from 'node:timers/promises';

import type {
  DisplaySnapshot,
  OperationAnswer,
  OperationEvent,
} from '#shared/ai/replies/capability-reply.ts';
import type { OperationFailure, OperationReply } from './operation.ts';

/** How often a sign of life is sent. Clients give up on a service that is silent for 20 seconds. */
export const HEARTBEAT_MS = 5000;
/** How often a growing answer is sent: no more than an eye can follow. */
const SNAPSHOT_MS = 100;

/** An answer as far as it is written. */
export interface GrowingText {
  readonly tell: (textSoFar: string) => void;
  /** Settles when there is something to show. */
  readonly begun: Promise<void>;
  /** Undefined when nothing has come since the last time. */
  take(): string | undefined;
}

export function createGrowingText(): GrowingText {
  const { promise: begun, resolve: begin } = Promise.withResolvers<void>();
  let latest = '';
  let taken = '';
  return Object.freeze({
    begun,
    tell(textSoFar: string) {
      latest = textSoFar;
      if (latest) begin();
    },
    take() {
      if (latest === taken || !latest) return undefined;
      taken = latest;
      return latest;
    },
  });
}

/** The events that answer an operation: its text as it grows, or signs of life, until the reply is there. */
export async function* operationEvents(
  operation: string,
  reply: Promise<OperationReply>,
  text: GrowingText = createGrowingText(),
  heartbeatMs = HEARTBEAT_MS,
): AsyncGenerator<string> {
  const pauseMs = Math.min(SNAPSHOT_MS, heartbeatMs);
  let toldAt = performance.now();
  while (!(await settlesWithin(reply, pauseMs))) {
    const shown = text.take();
    if (shown === undefined && performance.now() - toldAt < heartbeatMs) continue;
    toldAt = performance.now();
    yield event({ type: 'operation.progress', operation, events: shown ? [snapshot(shown)] : undefined });
  }
  yield* replyEvents(await reply);
}

function* replyEvents(reply: OperationReply): Generator<string> {
  if ('pieces' in reply) {
    yield* reply.pieces;
    if (reply.breaksOff) throw new Error('This reply breaks off.');
    return;
  }
  if (isFailure(reply)) {
    yield event({ type: 'operation.failed', ...reply });
    return;
  }
  const { snapshots = [], ...completed } = reply;
  const events = snapshots.map(snapshot);
  const answer: OperationAnswer = { schemaVersion: 1, events, ...completed };
  yield event({ type: 'operation.completed', ...answer });
}

const snapshot = (text: string): DisplaySnapshot => ({ type: 'display.snapshot', text });

export function isFailure(reply: OperationReply): reply is OperationFailure {
  return 'error' in reply;
}

function event(data: OperationEvent): string {
  return `data: ${JSON.stringify(data)}\n\n`;
}

/** Whether work ends within a time. A failure settles, too. */
export function settlesWithin(work: Promise<unknown>, limitMs: number): Promise<boolean> {
  const settled = work.then(
    () => true,
    () => true,
  );
  const enough = new AbortController();
  const late = sleep(limitMs, false, { signal: enough.signal }).catch(() => false);
  return Promise.race([settled, late]).finally(() => enough.abort());
}
