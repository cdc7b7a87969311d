import { errorMessage } from '#shared/coded-error.ts';
import type { RuntimeStartupSnapshot } from '#shared/processes/startup.ts';
import { askChild } from './ask-child.ts';
import { pause } from './wait-for-local-server.ts';

const UNAVAILABLE = Object.freeze({
  ok: false,
  stage: 'status_probe',
  retryable: true,
  code: 'RUNTIME_STATUS_UNAVAILABLE',
});

/** How the runtime's start stands, as it tells itself. It answers this whatever state it is in. */
export async function readRuntimeStatus(runtimeUrl: string): Promise<RuntimeStartupSnapshot> {
  const { text } = await askChild(new URL('/api/startup-status', runtimeUrl));
  return JSON.parse(text) as RuntimeStartupSnapshot;
}

/** What a page that asks about the start is told. Never fails. */
export async function describeRuntimeStatus(
  runtimeUrl: string | undefined,
  stage: string,
): Promise<RuntimeStartupSnapshot> {
  if (!runtimeUrl) {
    return { ok: false, state: 'starting', stage, retryable: true, message: 'Starting the local runtime' };
  }
  return readRuntimeStatus(runtimeUrl).catch((error: unknown) => ({
    ...UNAVAILABLE,
    state: 'recoverable_error',
    message: errorMessage(error),
  }));
}

/** How things stand when there is no runtime, and only the person can have another one started. */
export function describeRuntimeLoss(message: string): RuntimeStartupSnapshot {
  return { ...UNAVAILABLE, state: 'recoverable_error', stage: 'restart', code: 'RUNTIME_LOST', message };
}

export interface ReadinessWait {
  readonly readStatus: () => Promise<RuntimeStartupSnapshot>;
  readonly intervalMs?: number;
  /** For whoever hears sooner that another look is worth while. */
  readonly wait?: typeof pause;
  /** Told of every change, and waited for. */
  readonly onStatus?: (status: RuntimeStartupSnapshot) => unknown;
  /** Ends the wait with its reason. Nothing else does: the person may still answer a question of the system. */
  readonly signal: AbortSignal;
}

export async function waitForRuntimeReady(options: ReadinessWait): Promise<RuntimeStartupSnapshot> {
  const { readStatus, intervalMs = 500, wait = pause, onStatus, signal } = options;
  for (let last = ''; ; await wait(Math.max(50, intervalMs), signal)) {
    const status = await readStatus().catch(unreadable);
    signal.throwIfAborted();
    const text = JSON.stringify(status);
    if (text !== last) await onStatus?.(status);
    if (status.state === 'ready') return status;
    last = text;
  }
}

function unreadable(error: unknown): RuntimeStartupSnapshot {
  const message = errorMessage(error) || 'Waiting for the local runtime';
  return { ...UNAVAILABLE, state: 'starting', message };
}
