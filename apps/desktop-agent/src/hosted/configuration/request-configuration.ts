/*
 * Asks the service for the desktop configuration and sorts its answer into a refusal or a
 * delivery. The cached version and etag go along, so the service can confirm with a 304 what is
 * already held; otherwise the body is read within a size limit and validated. Other failures are
 * thrown, and the caller decides what stays in force.
 */
import { type JsonRecord, membersOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { HostedCacheIdentity } from '../access/hosted-cache-identity.ts';
import { type Broker, serviceAddress } from '../broker-config.ts';
import { brokerErrorMessage } from '../broker-reply.ts';
import type { FetchBrokerRequest } from '../session/broker-requests.ts';
import { BROKER_SESSION_TIMEOUT_MS } from '../session/session-requests.ts';
import type { CachedConfiguration } from './configuration-cache.ts';
import {
  freshnessSeconds,
  type RemoteConfigBundle,
  staleSeconds,
  validateRemoteBundle,
} from './remote-bundle.ts';

/** How long an answer may take where there is a policy to go on with meanwhile. */
const TIMEOUT_MS = 5_000;
const MAX_CONFIG_BYTES = 1024 * 1024;

export interface ConfigurationDelivery {
  readonly refused?: undefined;
  readonly bundle: RemoteConfigBundle;
  /** What was cached is still the newest. */
  readonly isConfirmed: boolean;
  readonly etag: string | null;
  readonly freshSeconds: number;
  /**
   * Counted from the end of freshSeconds: 300 fresh and 3600 stale seconds let a bundle serve for
   * 3900 in all.
   */
  readonly staleSeconds: number;
}

/** The answer of a service that does not let this identity in. */
export interface ConfigurationRefusal {
  readonly refused: 401 | 403;
}

export interface ConfigurationQuestion {
  readonly broker: Broker;
  readonly identity: HostedCacheIdentity;
  readonly cached: CachedConfiguration;
  /** Nothing of the service can be used until the answer is there, so a slow computer or network gets its time. */
  readonly isNeeded: boolean;
}

export async function requestConfiguration(
  fetchBrokerRequest: FetchBrokerRequest,
  { broker, identity, cached, isNeeded }: ConfigurationQuestion,
): Promise<ConfigurationDelivery | ConfigurationRefusal> {
  // Access is not restored here: a 401 must come back as a refusal, because the caller clears what
  // was in force and renews the token itself, once.
  const response = await fetchBrokerRequest(
    broker,
    `${serviceAddress(broker.baseURL)}/config/v2/desktop`,
    {
      headers: {
        ...identity.headers,
        'x-orvanta-product-policy-contract': '2',
        'x-orvan-config-version': cached.bundle?.version ?? 'bundled',
        ...(cached.etag && { 'if-none-match': cached.etag }),
      },
      signal: AbortSignal.timeout(isNeeded ? BROKER_SESSION_TIMEOUT_MS : TIMEOUT_MS),
    },
    { restoreAccess: false },
  );
  const { status, headers } = response;
  if (status === 401 || status === 403) {
    // The body is of no use, and cancelling it frees the connection.
    await response.body?.cancel();
    return { refused: status };
  }
  // Read before the body, so a 304 needs valid lifetimes too.
  const freshness = {
    freshSeconds: freshnessSeconds(headers.get('x-orvan-cache-ttl-seconds')),
    staleSeconds: staleSeconds(headers.get('x-orvan-stale-if-error-seconds')),
  };
  const isConfirmed = status === 304;
  const bundle = isConfirmed ? cached.bundle : validateRemoteBundle(await readBody(response));
  // Reached when a 304 arrives though no bundle was cached.
  if (!bundle) throw new Error('Desktop configuration returned no usable bundle.');
  return { ...freshness, bundle, isConfirmed, etag: headers.get('etag') ?? cached.etag };
}

async function readBody(response: Response): Promise<JsonRecord> {
  // An announced size over the limit spares the download. A missing header counts as 0, so the
  // bytes received are measured as well; exactly 1,048,576 still pass.
  const announced = Number(response.headers.get('content-length') ?? 0);
  const bytes = announced > MAX_CONFIG_BYTES ? null : await response.arrayBuffer();
  if (!bytes || bytes.byteLength > MAX_CONFIG_BYTES) {
    throw new Error('Desktop configuration response is too large.');
  }
  const body = membersOf(parseJson(new TextDecoder().decode(bytes)));
  // Both the HTTP status and the body's own ok must agree; a 200 without ok set to true is thrown
  // as a failure.
  if (response.ok && body.ok === true) return body;
  throw new Error(brokerErrorMessage(body.error, `Desktop configuration returned ${response.status}.`));
}
