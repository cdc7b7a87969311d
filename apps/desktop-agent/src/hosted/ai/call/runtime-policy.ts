import type { KnownAgentId } from '#shared/catalog/known-ids.ts';
import { isNumberWithin, type JsonRecord, matches, membersOf } from '#shared/checks.ts';
import type { JobSearchRuntimePolicy } from '#shared/jobs/job-search.ts';
import { both, having, list, type Shape, text, whole } from '#shared/shapes.ts';
import {
  getRequestCancellationSignal,
  throwIfRequestCancelled,
} from '../../../execution/request-cancellation.ts';
import type { Broker } from '../../broker-config.ts';
import type { HostedSession } from '../../session/hosted-session.ts';
import { type AgentIdentity, currentAgentIdentity } from '../scope/agent-context.ts';
import { untilEither } from './capability-call.ts';

/** The limits that the service sets for agents whose work is checked on the device. */
export interface RuntimePolicy extends JsonRecord {
  readonly schemaVersion: 1;
  /** Changes with the content. */
  readonly revision: string;
  /** There for the job-search agent. */
  readonly jobSearch?: JobSearchRuntimePolicy;
}

/** The limits for an agent: without an identity for the one at work. */
export type GetRuntimePolicy = (identity?: AgentIdentity) => Promise<RuntimePolicy>;

export interface RuntimePolicyTools {
  readonly getAIClient: () => Broker | null;
  readonly hostedSession: Pick<HostedSession, 'getLocalIdentityHeaders'>;
}

const JOB_SEARCH_AGENT = 'orvanta.job_search' satisfies KnownAgentId;
const TIMEOUT_MS = 15_000;
const REVISION = /^[0-9a-f]{64}$/;

export function createRuntimePolicyRequest(tools: RuntimePolicyTools): GetRuntimePolicy {
  const { getAIClient, hostedSession } = tools;

  return async function getRuntimePolicy(given) {
    const isForJobSearch = given?.agentId === JOB_SEARCH_AGENT;
    const identity = isForJobSearch
      ? { ...given, ...currentAgentIdentity() }
      : (given ?? currentAgentIdentity());
    const broker = getAIClient();
    if (!broker) throw unavailable();

    const query = queryFor(identity, isForJobSearch);
    const policy = membersOf(await fetchJson(`${broker.baseURL}/ai/runtime-policy?${query}`, broker.token));
    if (!isPolicy(policy)) throw new Error('Invalid AI runtime policy.');
    const needsJobSearch = isForJobSearch || identity.agentId === JOB_SEARCH_AGENT;
    if (needsJobSearch && !isJobSearchPolicy(policy.jobSearch))
      throw new Error('Invalid job runtime policy.');
    return policy;
  };

  async function fetchJson(url: string, token: string): Promise<unknown> {
    const cancellation = getRequestCancellationSignal();
    const headers = { ...(await hostedSession.getLocalIdentityHeaders()), authorization: `Bearer ${token}` };
    const signal = untilEither(cancellation, TIMEOUT_MS);
    const response = await fetch(url, { headers, signal, cache: 'no-store' }).catch((cause: unknown) => {
      throwIfRequestCancelled(cancellation);
      throw unavailable(cause);
    });
    if (!response.ok) throw unavailable();
    return response.json();
  }
}

export function isPolicyRevision(value: unknown): value is string {
  return matches(value, REVISION);
}

function queryFor({ agentId, automationId }: AgentIdentity, isForJobSearch: boolean): URLSearchParams {
  return new URLSearchParams({
    ...(agentId && { agentId }),
    ...(automationId && { automationId }),
    ...(isForJobSearch && { capability: 'job_search.profile' }),
  });
}

function isPolicy(policy: JsonRecord): policy is RuntimePolicy {
  return policy.schemaVersion === 1 && isPolicyRevision(policy.revision);
}

const isSourceDomain: Shape = (value) => value === null || matches(value, /^[a-z0-9.-]+\.[a-z]{2,}$/);

const isJobSearchPolicy = both(
  having({
    resultLimit: whole(50, 1),
    candidateLimit: whole(50, 1),
    potentialMatchLimit: whole(50, 1),
    adviceLimit: whole(10, 1),
    adviceWordLimit: whole(100, 1),
    sources: list(having({ name: text(100), domain: isSourceDomain }), 30, 1),
    rankingWeights: both(
      list((weight) => isNumberWithin(weight, 0, 1), 3, 3),
      addsUpToOne,
    ),
  } satisfies { readonly [Name in keyof JobSearchRuntimePolicy]: Shape }),
  (value) => {
    const { resultLimit, candidateLimit } = membersOf(value);
    return Number(candidateLimit) >= Number(resultLimit);
  },
);

function addsUpToOne(weights: unknown): boolean {
  const sum = (weights as number[]).reduce((total, weight) => total + weight, 0);
  return Math.abs(sum - 1) <= 1e-8;
}

function unavailable(cause?: unknown): Error {
  return new Error('AI runtime policy is unavailable.', { cause });
}
