import { AsyncLocalStorage } from 'node:async_hooks';

import type { CapabilityTiming } from '#shared/turns/result.ts';

const ambient = new AsyncLocalStorage<CapabilityTiming[]>();

/** Tells how long each call of the hosted AI took that the work made, however it ended. */
export async function collectCapabilityTimings<Result>(
  work: () => Result | Promise<Result>,
): Promise<{ result: Result; timings: CapabilityTiming[] }> {
  const timings: CapabilityTiming[] = [];
  return { result: await ambient.run(timings, work), timings };
}

export function startCapabilityTiming(capability: string) {
  const startedAt = performance.now();

  return (
    status: CapabilityTiming['status'],
    requestId: string | null,
    usage?: CapabilityTiming['usage'],
  ): void => {
    const durationMs = Math.round(performance.now() - startedAt);
    ambient.getStore()?.push({ capability, durationMs, status, requestId, ...(usage && { usage }) });
  };
}
