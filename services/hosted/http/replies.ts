import { withoutAbsent } from '#shared/checks.ts';
import type { Reply } from './route.ts';

export function accept(fields: object = {}): Reply {
  return { status: 200, body: { ok: true, ...fields } };
}

export interface Refusal {
  readonly status: number;
  readonly code: string;
  readonly message: string;
  readonly retryAfterSeconds?: number;
}

export function refuse({ status, code, message, retryAfterSeconds }: Refusal): Reply {
  return {
    status,
    headers: retryAfterHeader(retryAfterSeconds),
    body: withoutAbsent({ ok: false, error: message, code, retryAfterSeconds }),
  };
}

export function retryAfterHeader(seconds: number | undefined): Record<string, string> {
  return seconds === undefined ? {} : { 'retry-after': String(Math.ceil(seconds)) };
}

export function refuseRequest(message: string): Reply {
  return refuse({ status: 400, code: 'AUTH_REQUEST_INVALID', message });
}
