import { retryAfterHeader } from '../http/replies.ts';
import type { Reply } from '../http/route.ts';
import type { OperationFailure } from './operation.ts';

export function refuseOperation({ status, error }: OperationFailure): Reply {
  return { status, headers: retryAfterHeader(error.retryAfterSeconds), body: { ok: false, error } };
}
