// The callback for authorisation servers that refuse one on the loopback interface. It keeps the code that a browser
// brings, and hands it to the device that began the attempt when that shows its proof.
import { randomBytes, timingSafeEqual } from 'node:crypto';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { matches, membersOf, textOf, type Unread } from '#shared/checks.ts';
import {
  RELAY_CALLBACK_ID,
  RELAY_CALLBACK_PATH,
  RELAY_PATH,
  RELAY_SECRET,
  type RelayOperations,
} from '#shared/providers/oauth-relay.ts';
import type { RequireAccess } from '../accounts/require-access.ts';
import { accept, refuse, refuseRequest } from '../http/replies.ts';
import type { Reply, Routes, ServiceRequest } from '../http/route.ts';

const ATTEMPT_MS = 10 * 60_000;
const UNKNOWN = { status: 404, code: 'NOT_FOUND', message: 'There is no such sign-in.' };

type Asks<Operation extends keyof RelayOperations> = RelayOperations[Operation]['asks'];
type Gives<Operation extends keyof RelayOperations> = RelayOperations[Operation]['gives'];

interface Attempt {
  readonly proof: string;
  readonly callbackId: string;
  readonly expiresAt: number;
  response?: Omit<Gives<'poll'>, 'status'>;
}

export function relayRoutes(requireAccess: RequireAccess, now: () => number): Routes {
  const attempts = new Map<string, Attempt>();

  function live(state: unknown): Attempt | undefined {
    for (const [key, { expiresAt }] of attempts) if (expiresAt <= now()) attempts.delete(key);
    return attempts.get(textOf(state));
  }

  function proven(body: unknown): Attempt | undefined {
    const { state, proof } = membersOf(body as Unread<Asks<'poll'>>);
    const attempt = live(state);
    return attempt &&
      matches(proof, RELAY_SECRET) &&
      timingSafeEqual(Buffer.from(proof), Buffer.from(attempt.proof))
      ? attempt
      : undefined;
  }

  return {
    [`GET ${RELAY_PATH}/capabilities`]: requireAccess((request) =>
      accept<Gives<'capabilities'>>({ callbackUrl: callbackBase(request) }),
    ),

    [`POST ${RELAY_PATH}/create`]: requireAccess((request) => {
      const { proof, callbackId } = membersOf(request.body as Unread<Asks<'create'>>);
      const base = callbackBase(request);
      if (!base || !matches(proof, RELAY_SECRET) || !matches(callbackId, RELAY_CALLBACK_ID))
        return refuseRequest('This sign-in cannot be relayed.');
      const state = randomBytes(32).toString('base64url');
      const expiresAt = now() + ATTEMPT_MS;
      attempts.set(state, { proof, callbackId, expiresAt });
      return accept<Gives<'create'>>({ state, callbackUrl: `${base}/${callbackId}`, expiresAt });
    }),

    [`POST ${RELAY_PATH}/poll`]: requireAccess(({ body }) => {
      const attempt = proven(body);
      return attempt
        ? accept<Gives<'poll'>>({ status: attempt.response ? 'ready' : 'waiting', ...attempt.response })
        : refuse(UNKNOWN);
    }),

    [`POST ${RELAY_PATH}/remove`]: requireAccess(({ body }) => {
      if (proven(body)) attempts.delete(textOf(membersOf(body as Unread<Asks<'remove'>>).state));
      return accept();
    }),

    /**
     * Takes the answer of an authorisation server. Each has a callback of its own, so none can answer for
     * another. The first answer counts.
     */
    [`GET ${RELAY_CALLBACK_PATH}/*`]({ path, query }: ServiceRequest) {
      const attempt = live(query.get('state'));
      if (!attempt || attempt.response || path !== `${RELAY_CALLBACK_PATH}/${attempt.callbackId}`) {
        return page(400, `This sign-in has expired. Return to ${BRAND_NAME} and connect again.`);
      }
      const code = query.get('code');
      attempt.response = code
        ? { code, issuer: query.get('iss') ?? undefined }
        : { error: query.get('error') || 'invalid_request' };
      return page(200, `You can close this tab and return to ${BRAND_NAME}.`);
    },
  };
}

/**
 * The address of the callback. By itself the service is on the loopback interface, too. It has a callback to
 * offer only behind an HTTPS proxy.
 */
function callbackBase({ headers }: ServiceRequest): string {
  const host = headers['x-forwarded-proto'] === 'https' && headers['x-forwarded-host'];
  return host ? `https://${host}${RELAY_CALLBACK_PATH}` : '';
}

function page(status: number, text: string): Reply {
  async function* stream() {
    yield text;
  }
  return {
    status,
    headers: { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-store' },
    stream: stream(),
  };
}
