import { AsyncLocalStorage } from 'node:async_hooks';

import type { TokenUsageCounters } from '../call/token-usage.ts';

/** How long one call of the hosted AI took, however it ended. */
export interface CapabilityTiming {
  readonly capability: string;
  readonly durationMs: number;
  readonly status: 'ok' | 'error';
  /** The service's own reference. */
  readonly requestId: string | null;
  readonly usage?: TokenUsageCounters;
}

const ambient = new AsyncLocalStorage<CapabilityTiming[]>();

export async function collectCapabilityTimings<Result>(
  work: () => Result | Promise<Result>,
): Promise<{ result: Result; timings: CapabilityTiming[] }> {
  const timings: CapabilityTiming[] = [];
  return { result: await ambient.run(timings, work), timings };
}

export function recordCapabilityTiming(timing: CapabilityTiming): void {
  ambient.getStore()?.push(timing);
}
