import { Worker } from 'node:worker_threads';

import { runnable } from '#common/bundles.ts';
import { listOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { isOutcomeUnknown, unknownExecutionOutcome } from '../../execution/failure.ts';
import {
  getRequestCancellationSignal,
  withRequestCancellation,
} from '../../execution/request-cancellation.ts';
import { currentExecution } from '../../execution/scope.ts';
import type { ApiResponse, ProgramMessage, ProgramStart } from './messages.ts';
import { validateDynamicCode } from './validate-program.ts';

export interface ProgramRun {
  readonly code: string;
  readonly input?: unknown;
  /** Answers what the program passes to `api.request`. Its failure reaches the program as an error. */
  readonly onRequest: (request: unknown) => Promise<unknown>;
  readonly timeoutMs?: number;
  readonly signal?: AbortSignal | null;
}

export interface ProgramOutcome {
  readonly result: unknown;
  /** The arguments of each `console.log`. */
  readonly logs: readonly unknown[][];
}

const TIME_LIMIT_MS = 30_000;

/** Runs one generated program in an interpreter and a thread of its own, which end with it. */
export async function runDynamicCode(run: ProgramRun): Promise<ProgramOutcome> {
  const { input, onRequest, timeoutMs = TIME_LIMIT_MS, signal = getRequestCancellationSignal() } = run;
  signal?.throwIfAborted();
  const workerData: ProgramStart = { code: validateDynamicCode(run.code), input };
  const worker = new Worker(runnable(new URL('./program.worker.ts', import.meta.url)), { workerData });
  const { promise: ended, resolve, reject } = Promise.withResolvers<unknown>();
  const requests = new AbortController();
  const logs: unknown[][] = [];

  async function answer(id: number, serializedRequest: string): Promise<void> {
    if (requests.signal.aborted) return;
    const respond = (response: ApiResponse) => requests.signal.aborted || worker.postMessage(response);
    try {
      const value = await withRequestCancellation(requests.signal, () =>
        onRequest(JSON.parse(serializedRequest)),
      );
      respond({ type: 'api_response', id, ok: true, serializedValue: JSON.stringify(value) ?? 'null' });
    } catch (error) {
      // A program must not get the chance to send again what has perhaps arrived.
      if (isOutcomeUnknown(error)) reject(error);
      else respond({ type: 'api_response', id, ok: false, error: errorMessage(error) });
    }
  }

  worker.on('message', (message: ProgramMessage) => {
    if (message.type === 'api_request') void answer(message.id, message.serializedRequest);
    else if (message.type === 'log') logs.push(logEntry(message.serializedValues));
    else if (message.type === 'result') resolve(message.value);
    else reject(new Error(message.error || 'Generated API code failed.'));
  });
  worker.on('error', reject);
  worker.on('exit', (code) => reject(new Error(`Generated API worker stopped with code ${code}.`)));
  const timer = setTimeout(
    reject,
    timeoutMs,
    new Error('Generated API code exceeded its execution time limit.'),
  );
  const onAbort = () => reject(signal?.reason ?? new Error('The API execution was cancelled.'));
  signal?.addEventListener('abort', onAbort);

  try {
    const result = await ended;
    requests.abort(new Error('The generated API execution finished.'));
    return { result, logs };
  } catch (error) {
    requests.abort(error);
    const hasWritten = !isOutcomeUnknown(error) && currentExecution()?.mutationAttempted;
    throw hasWritten ? unknownExecutionOutcome(error) : error;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', onAbort);
    void worker.terminate();
  }
}

function logEntry(serializedValues: string): unknown[] {
  try {
    return listOf(JSON.parse(serializedValues));
  } catch {
    return ['[unserializable log]'];
  }
}
