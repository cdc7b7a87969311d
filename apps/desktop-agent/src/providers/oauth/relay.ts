// Some authorisation servers refuse a callback on the loopback interface. For them the browser comes back to the
// hosted service, which hands the code only to whoever shows the attempt's proof.
import { randomBytes } from 'node:crypto';
import { type Schedule, scheduleQuietly } from '#common/schedule.ts';
import { sha256 } from '#common/sha256.ts';
import { isFilledText, isNumberWithin, matches, membersOf, type UnreadMembers } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import {
  RELAY_CALLBACK_ID,
  RELAY_CALLBACK_PATH,
  RELAY_PATH,
  RELAY_SECRET,
  type RelayOperations,
} from '#shared/providers/oauth-relay.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';
import { getAIBrokerConfig } from '../../hosted/broker-config.ts';
import type { HostedSession } from '../../hosted/session/hosted-session.ts';
import { mcpFailure } from '../client/failures.ts';
import type { AuthorizationCallback } from '../types.ts';

const REQUEST_MS = 8000;
const LONGEST_REPLY = 16_384;
const LONGEST_ATTEMPT_MS = 11 * 60_000;
const FIRST_POLL_MS = 1000;
const POLL_MS = 5000;

/** Finds the hosted service's OAuth relay. Null where it offers none. */
export type DiscoverMcpOAuthRelay = () => Promise<McpOAuthRelay | null>;

export interface McpOAuthRelay {
  /** Throws once the hosted account is no longer the one under which the relay was found. */
  assertCurrent(): void;
  /** Always the same for one authorisation server, so a client registered with it outlasts a launch. */
  callbackUrlFor(issuer: string): string;
  start(redirectUrl: string): Promise<RelayAttempt>;
}

export interface RelayAttempt {
  readonly state: string;
  /** Polls until the code is there. Only the first call counts. */
  watch(owner: RelayOwner): void;
  cancel(): void;
}

interface RelayOwner {
  isCurrent(): boolean;
  complete(callback: Omit<AuthorizationCallback, 'state'>): Promise<unknown>;
  fail(error: Error): void;
}

export interface RelayOptions {
  readonly env: EnvironmentVariables;
  readonly hostedSession: Pick<
    HostedSession,
    'brokerSessionGuard' | 'fetchBrokerRequest' | 'getLocalIdentityHeaders'
  >;
  readonly schedule?: Schedule;
}

type Answer<Operation extends keyof RelayOperations> = UnreadMembers<RelayOperations[Operation]['gives']>;
type Ask = <Operation extends keyof RelayOperations>(
  operation: Operation,
  body?: RelayOperations[Operation]['asks'],
) => Promise<Answer<Operation>>;

export async function discoverMcpOAuthRelay({
  env,
  hostedSession,
  schedule = scheduleQuietly,
}: RelayOptions): Promise<McpOAuthRelay | null> {
  const { baseURL, token } = getAIBrokerConfig(env);
  const origin = token && parseSecureUrl(baseURL)?.origin;
  if (!origin) return null;
  const assertCurrent = hostedSession.brokerSessionGuard();
  const callbackBase = origin + RELAY_CALLBACK_PATH;

  const ask: Ask = async (operation, body) => {
    assertCurrent();
    const broker = getAIBrokerConfig(env);
    if (broker.baseURL !== baseURL) throw relayFailure();
    const response = await hostedSession.fetchBrokerRequest(broker, `${origin}${RELAY_PATH}/${operation}`, {
      method: body ? 'POST' : 'GET',
      headers: { ...(await hostedSession.getLocalIdentityHeaders()), 'content-type': 'application/json' },
      body: body && JSON.stringify(body),
      redirect: 'error',
      signal: AbortSignal.timeout(REQUEST_MS),
    });
    const text = await response.text();
    assertCurrent();
    if (!response.ok) throw relayFailure({ status: response.status });
    if (text.length > LONGEST_REPLY) throw relayFailure();
    return membersOf(JSON.parse(text)) as Answer<typeof operation>;
  };

  const offer = await ask('capabilities').catch((error): Answer<'capabilities'> => {
    if (mcpFailure(error).status === 404) return {};
    throw error;
  });
  if (!offer.callbackUrl) return null;
  if (offer.callbackUrl !== callbackBase) throw relayFailure();

  return Object.freeze({
    assertCurrent,
    callbackUrlFor: (issuer) => `${callbackBase}/${sha256(new URL(issuer).href)}`,
    async start(redirectUrl) {
      const callbackId = redirectUrl.slice(callbackBase.length + 1);
      if (redirectUrl !== `${callbackBase}/${callbackId}` || !RELAY_CALLBACK_ID.test(callbackId))
        throw relayFailure();
      const proof = randomBytes(32).toString('base64url');
      const { state, callbackUrl, expiresAt } = await ask('create', { proof, callbackId });
      const isSoon = isNumberWithin(expiresAt, Date.now() + 1, Date.now() + LONGEST_ATTEMPT_MS);
      if (!matches(state, RELAY_SECRET) || callbackUrl !== redirectUrl || !isSoon) throw relayFailure();
      return createAttempt({ state, proof, expiresAt }, { ask, assertCurrent, schedule });
    },
  } satisfies McpOAuthRelay);
}

function createAttempt(
  { state, proof, expiresAt }: { state: string; proof: string; expiresAt: number },
  { ask, assertCurrent, schedule }: { ask: Ask; assertCurrent: () => void; schedule: Schedule },
): RelayAttempt {
  let stopped = false;
  let callOff: (() => void) | undefined;

  function cancel(): void {
    if (stopped) return;
    stopped = true;
    callOff?.();
    ask('remove', { state, proof }).catch(() => {});
  }

  function pollAfter(ms: number, owner: RelayOwner): void {
    callOff = schedule(async () => {
      try {
        if (await poll(owner)) return pollAfter(POLL_MS, owner);
      } catch {
        owner.fail(relayFailure());
      }
      cancel();
    }, ms);
  }

  /** Whether to ask again. */
  async function poll(owner: RelayOwner): Promise<boolean> {
    const isWanted = () => !stopped && owner.isCurrent();
    if (!isWanted()) return false;
    if (Date.now() >= expiresAt) throw relayFailure();
    const { status, code, issuer, error } = await ask('poll', { state, proof }).catch(
      (failure): Answer<'poll'> => {
        if (isTransient(failure)) return { status: 'waiting' };
        throw failure;
      },
    );
    if (!isWanted()) return false;
    if (status === 'waiting') return true;
    if (status !== 'ready' || error || !isFilledText(code)) throw relayFailure();
    await owner.complete({ code, issuer: isFilledText(issuer) ? issuer : null, assertCurrent });
    return false;
  }

  return Object.freeze({
    state,
    cancel,
    watch(owner: RelayOwner) {
      if (!stopped && !callOff) pollAfter(FIRST_POLL_MS, owner);
    },
  });
}

/** The network, the time limit, or a service that is busy or down. */
function isTransient(error: unknown): boolean {
  const { name, status } = mcpFailure(error);
  return name === 'TypeError' || name === 'TimeoutError' || status === 429 || Number(status) >= 500;
}

function relayFailure(fields?: { status: number }): Error {
  return codedError(
    'MCP_OAUTH_RELAY_FAILED',
    'Could not finish connecting. Return to Connections and connect again.',
    fields,
  );
}
