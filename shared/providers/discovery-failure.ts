import { isIntegerWithin } from '../checks.ts';

/** Why something about a site couldn't be found out. What the other side wrote, and where, stays out. */
export interface DiscoveryFailure {
  stage: string;
  reason: 'timeout' | 'http_error' | 'request_failed';
  httpStatus?: number;
}

export function discoveryFailure(stage: string, error: unknown): DiscoveryFailure {
  const { name, code, statusCode } = (error ?? {}) as {
    name?: unknown;
    code?: unknown;
    statusCode?: unknown;
  };
  const status = Number(statusCode);
  const isHttpError = isIntegerWithin(status, 400, 599);
  const isTimeout = name === 'TimeoutError' || name === 'AbortError' || code === 'ETIMEDOUT';
  const reason = isTimeout ? 'timeout' : isHttpError ? 'http_error' : 'request_failed';
  return { stage, reason, ...(isHttpError && { httpStatus: status }) };
}
