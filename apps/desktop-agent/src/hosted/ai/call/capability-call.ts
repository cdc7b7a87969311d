import { BRAND_NAME } from '#shared/brand-config.ts';
import { isRecord, type JsonRecord, membersOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { parseJson } from '#shared/parse-json.ts';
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
import { recordCapabilityTiming } from '../scope/capability-timings.ts';
import { aiTaskHeaders, recordAITaskCost } from '../scope/task-scope.ts';
import { type BrokerRequestError, brokerError } from './broker-error.ts';
import { readOperationStream } from './operation-stream.ts';
import { capabilityTokenUsage, type TokenUsageCounters } from './token-usage.ts';

export interface CapabilityRequest {
  readonly body: string | FormData;
  /** Without one the capability has an address of its own, and never answers with a stream. */
  readonly path?: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly identityHeaders?: Readonly<Record<string, string>>;
  readonly timeoutMs?: number;
}

/** One call of the hosted AI. It is never repeated, except when it was refused for an outdated token. */
export type RequestCapability = (
  broker: Broker,
  capability: string,
  request: CapabilityRequest,
) => Promise<JsonRecord>;

export interface CapabilityCallTools {
  readonly hostedSession: Pick<HostedSession, 'getLocalIdentityHeaders' | 'fetchBrokerRequest'>;
  readonly isOnline: () => Promise<boolean | null>;
}

/** The version of the rules between the service and its clients. */
const CAPABILITY_CONTRACT_VERSION = '9';
const DEFAULT_TIMEOUT_MS = 120_000;
const SHORTEST_TIMEOUT_MS = 5000;
const LONGEST_TIMEOUT_MS = 300_000;

/** What is known of a call while it runs. */
interface CallRecord {
  requestId: string | null;
  isCostRecorded: boolean;
  usage?: TokenUsageCounters;
}

export function createCapabilityCall({ hostedSession, isOnline }: CapabilityCallTools): RequestCapability {
  return async function requestCapability(broker, capability, request) {
    if (!broker.baseURL || !broker.token) throw brokerNotConfigured();
    const cancellation = getRequestCancellationSignal();
    throwIfRequestCancelled(cancellation);
    const timeoutMs = timeLimit(request.timeoutMs);
    reportAIProgress({ operation: capability, kind: 'started', timeoutMs });

    const call: CallRecord = { requestId: null, isCostRecorded: false };
    const startedAt = performance.now();
    let status: 'ok' | 'error' = 'error';
    try {
      const deadline = AbortSignal.timeout(timeoutMs);
      const signal = cancellation ? AbortSignal.any([cancellation, deadline]) : deadline;
      const payload = await exchange(call, broker, capability, request, signal);
      status = 'ok';
      return payload;
    } catch (error) {
      if (!call.isCostRecorded)
        recordAITaskCost((error as Partial<BrokerRequestError>)?.aiCost, call.requestId);
      throwIfRequestCancelled(cancellation);
      const classified = await classifyAIConnectivityError(error, isOnline);
      throwIfRequestCancelled(cancellation);
      throw classified;
    } finally {
      const { requestId, usage } = call;
      const durationMs = Math.round(performance.now() - startedAt);
      recordCapabilityTiming({ capability, durationMs, status, requestId, ...(usage && { usage }) });
    }
  };

  async function exchange(
    call: CallRecord,
    broker: Broker,
    capability: string,
    request: CapabilityRequest,
    signal: AbortSignal,
  ): Promise<JsonRecord> {
    const { path = `/capabilities/${encodeURIComponent(capability)}`, body } = request;
    const headers = {
      ...billingHeaders(),
      ...aiTaskHeaders(),
      ...userMessageRequestHeaders(),
      ...(request.identityHeaders ?? (await hostedSession.getLocalIdentityHeaders())),
      'x-orvanta-capability-contract': CAPABILITY_CONTRACT_VERSION,
      ...request.headers,
    };
    const options = { method: 'POST', headers, body, signal };
    const response = await hostedSession.fetchBrokerRequest(broker, `${broker.baseURL}${path}`, options);
    call.requestId = response.headers.get('x-request-id')?.trim() || null;

    const answersWithStream = request.path !== undefined && response.ok && isEventStream(response);
    const payload = answersWithStream
      ? await readOperationStream(response, capability)
      : parseJson(await response.text());
    const { cost, error } = membersOf(payload);
    recordAITaskCost(cost ?? membersOf(error).cost, call.requestId);
    call.isCostRecorded = true;

    const about = { capability, status: response.status, requestId: call.requestId };
    if (!response.ok) {
      const refusal = brokerError(payload, response);
      logFailure('capability request failed', { ...about, message: errorMessage(refusal) });
      throw refusal;
    }
    if (!isRecord(payload)) {
      logFailure('capability returned an invalid response', about);
      throw new Error(`${BRAND_NAME} AI broker returned an invalid response.`);
    }
    reportAIProgress({ operation: capability, kind: 'result' });
    call.usage = capabilityTokenUsage(payload.usage);
    return payload;
  }
}

export function brokerNotConfigured(): Error {
  return new Error(`${BRAND_NAME} AI broker is not configured.`);
}

function timeLimit(timeoutMs: number | undefined): number {
  return Math.min(Math.max(Number(timeoutMs) || DEFAULT_TIMEOUT_MS, SHORTEST_TIMEOUT_MS), LONGEST_TIMEOUT_MS);
}

function isEventStream({ headers }: Response): boolean {
  return (headers.get('content-type') ?? '').includes('text/event-stream');
}

function logFailure(text: string, details: object): void {
  console.error(`[${BRAND_NAME} AI broker] ${text}`, details);
}
