import type { OperationFailure, OperationReply } from './operation.ts';

/** Clients give up on a service that is silent for 20 seconds. */
export const HEARTBEAT_MS = 5000;

/** The events that answer an operation: signs of life until the reply is there, then the reply. */
export async function* operationEvents(
  operation: string,
  reply: Promise<OperationReply>,
  heartbeatMs = HEARTBEAT_MS,
): AsyncGenerator<string> {
  while (!(await settlesWithin(reply, heartbeatMs))) {
    yield event({ type: 'operation.progress', operation });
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
  const events = snapshots.map((text) => ({ type: 'display.snapshot', text }));
  yield event({ type: 'operation.completed', schemaVersion: 1, events, ...completed });
}

export function isFailure(reply: OperationReply): reply is OperationFailure {
  return 'error' in reply;
}

function event(data: object): string {
  return `data: ${JSON.stringify(data)}\n\n`;
}

/** A failure settles, too. */
export async function settlesWithin(work: Promise<unknown>, limitMs: number): Promise<boolean> {
  const { promise: timeout, resolve } = Promise.withResolvers<false>();
  const timer = setTimeout(() => resolve(false), limitMs);
  const settled = work.then(
    () => true,
    () => true,
  );
  const isSettled = await Promise.race([settled, timeout]);
  clearTimeout(timer);
  return isSettled;
}
