import { randomUUID } from 'node:crypto';
import { scheduleQuietly } from '#common/schedule.ts';
import { codedError } from '#shared/coded-error.ts';
import { unknownExecutionOutcome } from './failure.ts';
import { externalOperationKey } from './operation-key.ts';
import { createOperationRecord, type OperationRecord } from './operation-record.ts';
import {
  cancellationReason,
  getRequestCancellationSignal,
  linkCancellation,
  raceRequestCancellation,
  withRequestCancellation,
} from './request-cancellation.ts';
import { currentExecution, executionProgress } from './scope.ts';
import type { ExecutionScope } from './types.ts';

const PATIENCE_MS = 100_000;

export interface ExternalOperationOptions<Result> {
  effect?: 'read' | 'write';
  /** What makes the call distinct within its execution. Without a key it matches no other. */
  key?: unknown;
  /** The profile folder, where the execution does not tell. */
  rootDir?: string;
  signal?: AbortSignal | null;
  /** How long the call may go without progress. */
  timeoutMs?: number;
  /** What the watchdog is told the execution is doing. */
  stage?: string;
  /** Whether an error proves that the service refused the write and did nothing. */
  confirmedRejection?: (error: unknown) => boolean;
  /** The same of an answer, for services that refuse without an error. */
  refused?: (result: Result) => boolean;
}

export type ExternalOperation<Result> = (
  signal: AbortSignal,
  progress: () => void,
) => Result | Promise<Result>;

/**
 * Makes one call to an outside service or page. Nothing is ever repeated; a write whose reply was lost ends
 * as an unknown outcome, and the same write of the same execution is never sent again.
 */
export async function runExternalOperation<Result>(
  options: ExternalOperationOptions<Result>,
  operation: ExternalOperation<Result>,
): Promise<Result> {
  const { stage = 'provider_request', confirmedRejection, refused } = options;
  const controller = new AbortController();
  const { signal } = controller;
  const unlink = linkCallers(options.signal, controller);
  if (signal.aborted) {
    unlink();
    throw signal.reason;
  }

  const isWrite = options.effect === 'write';
  const scope = currentExecution();
  const operationId = externalOperationKey([scope?.id ?? randomUUID(), options.key ?? randomUUID()]);
  const record = isWrite ? recordFor(scope, options.rootDir, operationId) : null;
  const { timeoutMs = 30_000 } = options;
  // The watchdog must not lose patience before the operation does.
  const report = () =>
    executionProgress(timeoutMs < PATIENCE_MS ? stage : { stage, timeoutMs: timeoutMs + 10_000 });
  const deadline = createDeadline(controller, timeoutMs, report);
  let takeBackAttempt = () => {};
  let dispatched = false;

  try {
    deadline.renew();
    await record?.claim();
    const result = await raceRequestCancellation(signal, () => {
      if (isWrite) takeBackAttempt = scope?.attemptMutation() ?? takeBackAttempt;
      dispatched = true;
      report();
      return withRequestCancellation(signal, () => operation(signal, deadline.renew));
    });
    if (isWrite && refused?.(result)) await forget();
    else await record?.mark('acknowledged');
    executionProgress(`${stage}_completed`);
    return result;
  } catch (error) {
    if (!isWrite) throw error;
    if (!dispatched || confirmedRejection?.(error)) {
      await forget();
      throw error;
    }
    await record?.mark('unknown').catch(() => {});
    throw unknownExecutionOutcome(error, record ? operationId : undefined);
  } finally {
    deadline.end();
    unlink();
  }

  /** Forgets a write that certainly did nothing. It may be tried again, and nobody need be warned of it. */
  async function forget() {
    takeBackAttempt();
    await record?.withdraw();
  }
}

/**
 * The journal's record of a write. Private windows leave no trace, and outside an execution there is nothing to
 * compare it with.
 */
function recordFor(
  scope: ExecutionScope | undefined,
  rootDir: string | undefined,
  operationId: string,
): OperationRecord | null {
  const folder = rootDir ?? scope?.rootDir;
  return scope && !scope.privateSession && folder ? createOperationRecord(folder, operationId) : null;
}

function linkCallers(signal: AbortSignal | null | undefined, controller: AbortController): () => void {
  const unlinkCaller = linkCancellation(signal, controller);
  const unlinkRequest = linkCancellation(getRequestCancellationSignal(), controller);
  return () => {
    unlinkCaller();
    unlinkRequest();
  };
}

function createDeadline(controller: AbortController, timeoutMs: number, report: () => void) {
  let ended = false;
  let disarm = () => {};

  /** Notes progress. It throws once the operation was aborted, for an adapter that has not noticed yet. */
  function renew() {
    if (ended) return;
    if (controller.signal.aborted) throw cancellationReason(controller.signal);
    disarm();
    disarm = scheduleQuietly(expire, timeoutMs);
    report();
  }

  function expire() {
    controller.abort(codedError('EXTERNAL_OPERATION_TIMEOUT', 'The external operation timed out.'));
  }

  function end() {
    ended = true;
    disarm();
  }

  return { renew, end };
}
