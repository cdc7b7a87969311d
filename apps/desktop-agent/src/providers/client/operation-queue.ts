import { runExternalOperation } from '../../execution/external-operation.ts';
import type { ProviderCallOptions } from '../types.ts';

const QUEUE_WAIT_MS = 120_000;
const OPERATION_MS = 120_000;

type Bounds = Pick<ProviderCallOptions, 'signal' | 'queueTimeoutMs' | 'operationTimeoutMs'>;

export type WithProviderOperation = <Result>(
  connection: { readonly connectionId: string },
  action: (signal: AbortSignal) => Promise<Result>,
  bounds?: Bounds,
) => Promise<Result>;

/**
 * Runs the operations of one connection in the order of asking, so that a refresh token is never spent twice.
 * One that gave up waiting never runs, and lets nobody overtake the one ahead.
 */
export function createOperationQueue(): WithProviderOperation {
  const tails = new Map<string, Promise<void>>();

  return ({ connectionId }, action, bounds = {}) => {
    const { signal, queueTimeoutMs = QUEUE_WAIT_MS, operationTimeoutMs = OPERATION_MS } = bounds;
    const ahead = tails.get(connectionId);
    const outcome = runExternalOperation(
      { signal, timeoutMs: queueTimeoutMs, stage: 'provider_queue' },
      () => ahead,
    ).then(() =>
      runExternalOperation({ signal, timeoutMs: operationTimeoutMs, stage: 'provider_operation' }, action),
    );
    const tail: Promise<void> = Promise.allSettled([ahead, outcome]).then(() => {
      if (tails.get(connectionId) === tail) tails.delete(connectionId);
    });
    tails.set(connectionId, tail);
    return outcome;
  };
}
