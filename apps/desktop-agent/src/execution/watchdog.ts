import { randomUUID } from 'node:crypto';
import { scheduleQuietly } from '#common/schedule.ts';
import { codedError, errorCode, errorMessage } from '#shared/coded-error.ts';
import { withResponseProgressHandler } from './ai-progress.ts';
import { isOutcomeUnknown, stallError, unknownExecutionOutcome } from './failure.ts';
import {
  getRequestCancellationSignal,
  linkCancellation,
  raceRequestCancellation,
  withRequestCancellation,
} from './request-cancellation.ts';
import {
  createExecutionScope,
  currentExecution,
  executionAIProgress,
  withExecutionContext,
} from './scope.ts';
import type { ExecutionScope, ExecutionStage, ExecutionWatchdogOptions } from './types.ts';

export const EXECUTION_IDLE_TIMEOUT_MS = 120_000;
const LONGEST_DEADLINE_MS = 300_000;

/** Stages that may take any time. Waiting for the user or for a queue is no stall. */
const PATIENT_STAGES = new Set(['waiting', 'approval']);

/**
 * Runs a piece of agent work that ends, whatever hangs inside it: without real progress for the idle time
 * it is aborted. Inside another execution the outer watchdog keeps watching.
 */
export async function withExecutionWatchdog<Result>(
  options: ExecutionWatchdogOptions,
  operation: () => Result | Promise<Result>,
): Promise<Result> {
  if (currentExecution()) return operation();

  const { controller = new AbortController() } = options;
  const { signal } = controller;
  const unlink = linkCancellation(getRequestCancellationSignal(), controller);
  const watch = createWatch(options, controller);
  try {
    return await withExecutionContext(watch.scope, () =>
      withRequestCancellation(signal, () =>
        withResponseProgressHandler(executionAIProgress, () => raceRequestCancellation(signal, operation)),
      ),
    );
  } catch (error) {
    throw explainFailure(error, watch.scope, signal);
  } finally {
    watch.end();
    unlink();
  }
}

function createWatch(options: ExecutionWatchdogOptions, controller: AbortController) {
  const { idleMs = EXECUTION_IDLE_TIMEOUT_MS, schedule = scheduleQuietly } = options;
  const scope = createExecutionScope({
    id: options.id ?? randomUUID(),
    rootDir: options.rootDir,
    privateSession: options.privateSession ?? false,
    progress: renew,
    beginDeed: options.onDeed ?? (async () => {}),
  });
  let stage = 'preparing_request';
  let ended = false;
  let disarm = () => {};
  renew();
  return { scope, end };

  function renew(next?: ExecutionStage) {
    if (ended || controller.signal.aborted) return;
    if (next) stage = typeof next === 'string' ? next : next.stage;
    options.onProgress?.();
    disarm();
    if (!PATIENT_STAGES.has(stage)) disarm = schedule(stall, deadlineOf(next, idleMs));
  }

  function stall() {
    if (ended || controller.signal.aborted) return;
    const error = stallError(stage);
    controller.abort(scope.mutationAttempted ? unknownExecutionOutcome(error) : error);
    options.onStall?.({ stage, idleMs });
  }

  function end() {
    ended = true;
    disarm();
  }
}

function deadlineOf(stage: ExecutionStage | undefined, idleMs: number): number {
  if (typeof stage !== 'object') return idleMs;
  return Math.min(Math.max(Number(stage.timeoutMs) || idleMs, 1), LONGEST_DEADLINE_MS);
}

/** The error to tell. The user must learn of a write that may have happened, whatever else went wrong. */
function explainFailure(error: unknown, scope: ExecutionScope, signal: AbortSignal): unknown {
  if (isOutcomeUnknown(error)) return error;
  if (scope.mutationAttempted) {
    const said = scope.doneSoFar.tell();
    return Object.assign(unknownExecutionOutcome(error), said && { said });
  }
  const code = errorCode(error);
  if (!signal.aborted || code === 'AGENT_EXECUTION_STALLED' || code === 'REQUEST_CANCELLED') return error;
  return codedError('REQUEST_CANCELLED', errorMessage(error) || 'Stopped by user', { cause: error });
}
