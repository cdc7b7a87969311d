import { refuse } from '../http/replies.ts';
import type { Answer, Reply, ServiceRequest } from '../http/route.ts';
import type { Accounts } from './accounts.ts';
import type { Device } from './types.ts';

export type SignedInAnswer<Fields = unknown> = (
  request: ServiceRequest,
  device: Device,
) => Reply<Fields> | Promise<Reply<Fields>>;

export type RequireAccess = <Fields>(answer: SignedInAnswer<Fields>) => Answer<Fields>;

/** Lets only those in who show a valid access token. */
export function createAccessCheck(accounts: Accounts): RequireAccess {
  return (answer) => (request) => {
    const token = /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1] ?? '';
    const device = accounts.deviceWithAccess(token);
    return device ? answer(request, device) : refuse(ACCESS_ENDED);
  };
}

const ACCESS_ENDED = { status: 401, code: 'AUTH_TOKEN_INVALID', message: 'This access token is not valid.' };
