import { AsyncResource } from 'node:async_hooks';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { codedError } from '#shared/coded-error.ts';
import { reportAIProgress } from './ai-progress.ts';
import { executionFailure } from './failure.ts';
import { getRequestCancellationSignal, withRequestCancellation } from './request-cancellation.ts';
import { currentExecution, executionProgress, withExecutionIdentity } from './scope.ts';
import { withExecutionWatchdog } from './watchdog.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const minutes = (count: number) => count * 60_000;
/** Faked timers forget on whose behalf they were set. */
const after = (ms: number, report: () => void) => setTimeout(AsyncResource.bind(report), ms);
const turn = { id: 'turn', rootDir: '/profile' };

/** How long an execution that hangs is allowed to go on, given what it reports meanwhile. */
async function timeToStall(report: () => void): Promise<{ ms: number; stage: string }> {
  const start = Date.now();
  const outcome = withExecutionWatchdog(turn, () => {
    report();
    return new Promise<never>(() => {});
  }).catch((error) => ({ ms: Date.now() - start, stage: error.stage }));
  await vi.advanceTimersByTimeAsync(minutes(100));
  return outcome;
}

test.each([
  ['nothing', () => {}, 2, 'preparing_request'],
  [
    'a phase just in time',
    () => after(119_000, () => executionProgress('browser_context')),
    239 / 60,
    'browser_context',
  ],
  [
    'only that the line to the AI is open',
    () => after(60_000, () => reportAIProgress({ operation: 'plan', kind: 'heartbeat' })),
    2,
    'preparing_request',
  ],
  [
    'an AI request that may take long',
    () => reportAIProgress({ operation: 'plan', kind: 'started', timeoutMs: minutes(4) }),
    4,
    'ai_response',
  ],
  [
    'one that asks for too much',
    () => reportAIProgress({ operation: 'plan', kind: 'started', timeoutMs: minutes(10) }),
    5,
    'ai_response',
  ],
  [
    'a wait for the user, then work',
    () => {
      executionProgress('approval');
      after(minutes(60), () => executionProgress('browser_action'));
    },
    62,
    'browser_action',
  ],
])('an execution that reports %s stalls in time', async (_, report, expected, stage) => {
  expect(await timeToStall(report)).toEqual({ ms: minutes(expected), stage });
});

test('a stall stops the work and is told once, with what it was doing', async () => {
  const onStall = vi.fn();
  const onProgress = vi.fn();
  let inner: AbortSignal | null = null;
  const outcome = withExecutionWatchdog({ ...turn, onStall, onProgress, idleMs: 50 }, async () => {
    inner = getRequestCancellationSignal();
    executionProgress('workflow_step');
    await new Promise((resolve) => setTimeout(resolve, 80));
    executionProgress('too late');
  });
  const failed = expect(outcome).rejects.toMatchObject({
    code: 'AGENT_EXECUTION_STALLED',
    stage: 'workflow_step',
  });
  await vi.advanceTimersByTimeAsync(200);
  await failed;
  expect(inner!.aborted).toBe(true);
  expect(onStall.mock.calls).toEqual([[{ stage: 'workflow_step', idleMs: 50 }]]);
  expect(onProgress).toHaveBeenCalledTimes(2);
  expect(vi.getTimerCount()).toBe(0);
});

test.each([
  ['fails', (_: AbortController) => Promise.reject(new Error('connection lost')), 'connection lost'],
  ['stalls', () => new Promise(() => {}), 'The request stopped making progress.'],
  [
    'is stopped',
    (controller: AbortController) => {
      controller.abort(new Error('Stopped by user'));
      return new Promise(() => {});
    },
    'Stopped by user',
  ],
])('an execution that %s after a write says that its outcome is unknown', async (_, end, cause) => {
  const controller = new AbortController();
  const outcome = withExecutionWatchdog({ ...turn, controller }, () => {
    // A write deep inside a part of the work counts for the whole.
    withExecutionIdentity('step', () =>
      withExecutionIdentity([1, 2], () => {
        currentExecution()!.mutationAttempted = true;
      }),
    );
    return end(controller);
  }).catch((error) => error);
  await vi.advanceTimersByTimeAsync(minutes(3));

  const error = await outcome;
  expect(error).toMatchObject({ code: 'EXECUTION_OUTCOME_UNKNOWN', cause: { message: cause } });
  expect(executionFailure(error)).toMatchObject({
    status: 'blocked',
    retryable: false,
    outcomeUnknown: true,
    execution: { reason: 'execution_outcome_unknown' },
  });
});

test('the request around an execution stops it too, and that is a cancellation', async () => {
  const request = new AbortController();
  const outcome = withRequestCancellation(request.signal, () =>
    withExecutionWatchdog(turn, () => new Promise(() => {})),
  );
  request.abort(new Error('Window closed'));
  const error = await outcome.catch((reason) => reason);
  expect(error).toMatchObject({ code: 'REQUEST_CANCELLED', message: 'Window closed' });
  expect(executionFailure(error)).toMatchObject({
    status: 'cancelled',
    retryable: true,
    message: 'Response stopped at your request.',
  });
});

test('other failures pass as they are', async () => {
  const failure = codedError('EMAIL_VERIFICATION_REQUIRED', 'Verify your address.');
  await expect(withExecutionWatchdog(turn, () => Promise.reject(failure))).rejects.toBe(failure);
  expect(executionFailure(failure)).toMatchObject({
    retryable: true,
    message: 'Verify your address.',
    execution: { reason: 'execution_failed' },
  });
});

test('parts of an execution have names of their own, and a nested one is no execution of its own', async () => {
  const idOf = (id: string | number[]) => withExecutionIdentity(id, () => currentExecution()?.id);
  expect(idOf('outside')).toBeUndefined();
  await withExecutionWatchdog(turn, async () => {
    expect(idOf('step')).toBe('["turn","step"]');
    expect(idOf([3, 1])).toBe('["turn",[3,1]]');
    await withExecutionWatchdog({ id: 'inner', rootDir: '/other' }, () => {
      expect(currentExecution()).toMatchObject({ id: 'turn', rootDir: '/profile' });
    });
  });
});
