import { type Schedule, scheduleQuietly } from '#common/schedule.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { AgentExecutionSnapshot } from '#shared/turns/running.ts';
import { recoveryResult } from './recovery-result.ts';
import { createThreadTurns } from './thread-turns.ts';

export interface ExecutionEntry extends AgentExecutionSnapshot {
  readonly controller: AbortController;
  error?: string;
}

export interface ExecutionOutcome {
  status?: string;
  historyPersisted?: boolean;
  result?: unknown;
  error?: string;
}

export interface ExecutionRegistry {
  /**
   * A page is about to ask for this turn, or works it out itself: for some seconds from now nobody may take it for one
   * that was lost.
   */
  expect(threadId: string, turnId: string): void;
  /** The page has saved how the turn ended. */
  expectNoMore(threadId: string, turnId: string): void;
  /** Without a turn id the thread's latest turn is meant, here and below. */
  current(threadId: string, turnId?: string | null): ExecutionEntry | null;
  snapshot(threadId: string, turnId?: string | null): AgentExecutionSnapshot | null;
  /** A turn that still runs is returned as it is, with `created` false. */
  start(threadId: string, turnId: string, surfaceId?: string): { entry: ExecutionEntry; created: boolean };
  progress(entry: ExecutionEntry): boolean;
  complete(entry: ExecutionEntry, outcome: ExecutionOutcome): boolean;
  fail(entry: ExecutionEntry, error: unknown): boolean;
  /** Tells a turn to stop. It goes on running until its owner ends it. */
  cancel(threadId: string, turnId?: string | null, reason?: unknown): boolean;
}

/** How long it may take from what a page saves of a turn until its request is here. */
export const LONGEST_WAY_MS = 10_000;

export interface ExecutionRegistryOptions {
  expiryMs?: number;
  schedule?: Schedule;
  now?: () => number;
}

/**
 * Knows the turns that run and, for a few minutes, those that ended, so that a page that was reloaded finds
 * its turn again and nobody starts one twice.
 */
export function createAgentExecutionRegistry(options: ExecutionRegistryOptions = {}): ExecutionRegistry {
  const { expiryMs = 300_000, schedule = scheduleQuietly, now = Date.now } = options;
  const entries = createThreadTurns<ExecutionEntry>();
  const expected = createThreadTurns<AgentExecutionSnapshot>();
  const timestamp = () => new Date(now()).toISOString();

  function begun(threadId: string, turnId: string, surfaceId = 'task_workspace'): AgentExecutionSnapshot {
    const startedAt = timestamp();
    const beginning = { sequence: 0, startedAt, updatedAt: startedAt, historyPersisted: false };
    return { threadId, turnId, surfaceId, state: 'running', status: 'working', ...beginning };
  }

  function expect(threadId: string, turnId: string): void {
    if (entries.get(threadId, turnId)) return;
    const { startedAt } = expected.get(threadId, turnId) ?? {};
    const expectation = { ...begun(threadId, turnId), ...(startedAt && { startedAt }) };
    expected.start(threadId, turnId, expectation);
    schedule(() => {
      if (expected.get(threadId, turnId) === expectation) expected.remove(threadId, turnId);
    }, LONGEST_WAY_MS);
  }

  function start(threadId: string, turnId: string, surfaceId?: string) {
    const known = entries.get(threadId, turnId);
    if (known?.state === 'running') return { entry: known, created: false };
    const entry: ExecutionEntry = {
      ...begun(threadId, turnId, surfaceId),
      controller: new AbortController(),
    };
    expected.remove(threadId, turnId);
    entries.start(threadId, turnId, entry);
    return { entry, created: true };
  }

  function progress(entry: ExecutionEntry): boolean {
    if (!isRunning(entry)) return false;
    entry.sequence += 1;
    entry.updatedAt = timestamp();
    return true;
  }

  function complete(entry: ExecutionEntry, outcome: ExecutionOutcome): boolean {
    if (!progress(entry)) return false;
    entry.state = 'terminal';
    entry.status = String(outcome.status || 'blocked');
    entry.historyPersisted = outcome.historyPersisted === true;
    entry.result = recoveryResult(outcome.result);
    entry.error = outcome.error?.slice(0, 240);
    schedule(() => {
      if (isRegistered(entry)) entries.remove(entry.threadId, entry.turnId);
    }, expiryMs);
    return true;
  }

  function fail(entry: ExecutionEntry, error: unknown): boolean {
    const status = entry.controller.signal.aborted ? 'cancelled' : 'blocked';
    return complete(entry, { status, error: errorMessage(error) || 'Execution failed.' });
  }

  function cancel(
    threadId: string,
    turnId?: string | null,
    reason: unknown = new Error('Stopped by user'),
  ): boolean {
    const entry = entries.get(threadId, turnId);
    if (entry?.state !== 'running') return false;
    entry.controller.abort(reason);
    return true;
  }

  function snapshot(threadId: string, turnId?: string | null): AgentExecutionSnapshot | null {
    const entry = entries.get(threadId, turnId);
    return entry ? publicExecution(entry) : expected.get(threadId, turnId);
  }

  const isRegistered = (entry: ExecutionEntry) => entries.get(entry.threadId, entry.turnId) === entry;
  const isRunning = (entry: ExecutionEntry) => entry.state === 'running' && isRegistered(entry);

  return Object.freeze({
    cancel,
    complete,
    current: entries.get,
    expect,
    expectNoMore: expected.remove,
    fail,
    progress,
    snapshot,
    start,
  });
}

function publicExecution({ controller, error, result, ...shown }: ExecutionEntry): AgentExecutionSnapshot {
  return result ? { ...shown, result } : shown;
}
