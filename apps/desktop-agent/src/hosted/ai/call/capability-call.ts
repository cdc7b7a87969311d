import type { CapabilityReply, UnreadSnapshots } from '#shared/ai/replies/capability-reply.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { membersOf, type UnreadMembers } from '#shared/checks.ts';
import { reportAIProgress } from '../../../execution/ai-progress.ts';
import {
  getRequestCancellationSignal,
  throwIfRequestCancelled,
} from '../../../execution/request-cancellation.ts';
import { userMessageRequestHeaders } from '../../../execution/user-message.ts';
import type { Broker } from '../../broker-config.ts';
import { billingHeaders } from '../../credits/billing-scope.ts';
import type { HostedSession } from '../../session/hosted-session.ts';
import { classifyAIConnectivityError } from '../failures/connectivity.ts';
import { startCapabilityTiming } from '../scope/capability-timings.ts';
import { aiTaskHeaders, recordAITaskCost } from '../scope/task-scope.ts';
import { readCapabilityReply } from './capability-reply.ts';
import { capabilityTokenUsage } from './token-usage.ts';

export interface CapabilityRequest {
  readonly body: string | FormData;
  /** Without one the capability has an address of its own, and never answers with a stream. */
  readonly path?: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly identityHeaders?: Readonly<Record<string, string>>;
  readonly timeoutMs?: number;
  /** Hears what a stream shows before its result. */
  readonly showEvents?: (events: UnreadSnapshots) => void;
}

/** One call of the hosted AI. It is never repeated, except when it was refused for an outdated token. */
export type RequestCapability = (
  broker: Broker,
  capability: string,
  request: CapabilityRequest,
) => Promise<UnreadMembers<CapabilityReply>>;

export interface CapabilityCallTools {
  readonly hostedSession: Pick<HostedSession, 'getLocalIdentityHeaders' | 'fetchBrokerRequest'>;
  readonly isOnline: () => Promise<boolean | null>;
}

/** The version of the rules between the service and its clients. */
const CAPABILITY_CONTRACT_VERSION = '9';
const DEFAULT_TIMEOUT_MS = 120_000;
const SHORTEST_TIMEOUT_MS = 5000;
const LONGEST_TIMEOUT_MS = 300_000;

export function createCapabilityCall({ hostedSession, isOnline }: CapabilityCallTools): RequestCapability {
  return async function requestCapability(broker, capability, request) {
    if (!broker.baseURL || !broker.token) throw brokerNotConfigured();
    const cancellation = getRequestCancellationSignal();
    throwIfRequestCancelled(cancellation);
    const timeoutMs = timeLimit(request.timeoutMs);
    reportAIProgress({ operation: capability, kind: 'started', timeoutMs });

    const finishTiming = startCapabilityTiming(capability);
    let requestId: string | null = null;
    try {
      const response = await send(broker, capability, request, untilEither(cancellation, timeoutMs));
      requestId = response.headers.get('x-request-id')?.trim() || null;
      const mayStream = request.path !== undefined;
      const { showEvents } = request;
      const payload = await readCapabilityReply(response, { capability, requestId, mayStream, showEvents });
      recordAITaskCost(payload.cost, requestId);
      finishTiming('ok', requestId, capabilityTokenUsage(payload.usage));
      reportAIProgress({ operation: capability, kind: 'result' });
      return payload;
    } catch (error) {
      recordAITaskCost(membersOf(error).aiCost, requestId);
      finishTiming('error', requestId);
      throw await explainFailure(error, cancellation);
    }
  };

  async function send(
    broker: Broker,
    capability: string,
    { path = `/capabilities/${encodeURIComponent(capability)}`, body, ...request }: CapabilityRequest,
    signal: AbortSignal,
  ): Promise<Response> {
    const headers = {
      ...billingHeaders(),
      ...aiTaskHeaders(),
      ...userMessageRequestHeaders(),
      ...(request.identityHeaders ?? (await hostedSession.getLocalIdentityHeaders())),
      'x-orvanta-capability-contract': CAPABILITY_CONTRACT_VERSION,
      ...request.headers,
    };
    const options = { method: 'POST', headers, body, signal };
    return hostedSession.fetchBrokerRequest(broker, `${broker.baseURL}${path}`, options);
  }

  /** Why a call failed. Whoever stopped it need not hear what became of it. */
  async function explainFailure(error: unknown, cancellation: AbortSignal | null): Promise<unknown> {
    throwIfRequestCancelled(cancellation);
    const classified = await classifyAIConnectivityError(error, isOnline);
    throwIfRequestCancelled(cancellation);
    return classified;
  }
}

export function brokerNotConfigured(): Error {
  return new Error(`${BRAND_NAME} AI broker is not configured.`);
}

function timeLimit(timeoutMs: number | undefined): number {
  return Math.min(Math.max(Number(timeoutMs) || DEFAULT_TIMEOUT_MS, SHORTEST_TIMEOUT_MS), LONGEST_TIMEOUT_MS);
}

export function untilEither(cancellation: AbortSignal | null, timeoutMs: number): AbortSignal {
  const deadline = AbortSignal.timeout(timeoutMs);
  return cancellation ? AbortSignal.any([cancellation, deadline]) : deadline;
}
