import { isUserStoppedResult } from '#shared/tasks/stopped-result.ts';
import type { ExecutionFallbackGlobal } from '../../../contracts/globals/execution-fallback.ts';

export const executionFallback: ExecutionFallbackGlobal = {
  isUserStoppedResult,
  taskFailureStatus(result) {
    if (isUserStoppedResult(result)) return 'Stopped';
    if (result?.status === 'blocked') return 'Not finished';
    if (result?.status === 'cancelled') return 'Cancelled';
    const isWaiting = result?.status === 'needs_input' || result?.status === 'working';
    return result?.ok === false && !isWaiting ? 'Failed' : '';
  },
};
