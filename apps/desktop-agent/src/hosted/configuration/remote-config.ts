import { type Schedule, scheduleQuietly } from '#common/schedule.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { RuntimeSettings } from '../../runtime/settings.ts';
import { type HostedCacheIdentity, resolveHostedCacheIdentity } from '../access/hosted-cache-identity.ts';
import { type Broker, getAIBrokerConfig, serviceAddress } from '../broker-config.ts';
import type { ProductPolicy } from '../policy/product-policy.ts';
import type { HostedSession } from '../session/hosted-session.ts';
import { type CachedConfiguration, createConfigurationCache, NOTHING_CACHED } from './configuration-cache.ts';
import { createAppliedConfiguration, type RemoteOverrides } from './remote-overrides.ts';
import { type ConfigurationDelivery, requestConfiguration } from './request-configuration.ts';

/** Where the configuration in force comes from, and what went wrong last. */
export interface RemoteConfigStatus {
  readonly source: RemoteConfigSource;
  readonly version: string | null;
  readonly fetchedAt: string | null;
  readonly expiresAt: string | null;
  readonly error?: string;
  readonly authRequired?: true;
}

export type RemoteConfigSource =
  /** None has come yet. */
  | 'bundled'
  | 'cache'
  /** No longer fresh, but there is no newer one. */
  | 'stale_cache'
  | 'backend'
  /** Cached, and the service has just said that it still holds. */
  | 'validated_cache'
  /** The service does not let this identity in. */
  | 'unavailable';

/** Keeps the service's signed configuration: the product policy and what is set beside it. */
export interface RemoteConfig {
  /** Brings back what was cached for this identity. */
  initializeRemoteDesktopConfig(options?: {
    /** Leaves it to the caller when the first refresh is due. */
    readonly deferRefresh?: boolean;
  }): Promise<RemoteConfigStatus>;
  /** What fails is told by the status, and what was in force stays. The next refresh comes by itself. */
  refreshRemoteDesktopConfig(options?: {
    /** Asks the service only when what is cached is no longer fresh. */
    readonly reuseFresh?: boolean;
  }): Promise<RemoteConfigStatus>;
  remoteDesktopConfigStatus(): RemoteConfigStatus;
  remoteOverrides(): RemoteOverrides;
}

export interface RemoteConfigOptions {
  readonly settings: Pick<RuntimeSettings, 'baseRootDir' | 'environment' | 'runtimeVersion'>;
  readonly env: NodeJS.ProcessEnv;
  readonly productPolicy: ProductPolicy;
  readonly hostedSession: HostedSession;
  readonly now?: () => number;
  readonly schedule?: Schedule;
}

const RETRY_MS = 900_000;
const LONGEST_WAIT_MS = 86_400_000;
const BUNDLED: RemoteConfigStatus = Object.freeze({
  source: 'bundled',
  version: 'bundled',
  fetchedAt: null,
  expiresAt: null,
});
const REFUSED = {
  source: 'unavailable',
  version: null,
  fetchedAt: null,
  expiresAt: null,
  authRequired: true,
} as const;
const REFUSALS: Readonly<Record<401 | 403, RemoteConfigStatus>> = {
  401: { ...REFUSED, error: 'Sign in to restore account configuration.' },
  403: { ...REFUSED, error: 'Account access was denied. Check your account permissions.' },
};

export function createRemoteConfig(options: RemoteConfigOptions): RemoteConfig {
  const { settings, env, productPolicy, hostedSession, now = Date.now, schedule = scheduleQuietly } = options;
  const cache = createConfigurationCache(settings.baseRootDir);
  const applied = createAppliedConfiguration(env, settings.runtimeVersion, productPolicy);
  const calls = createEpoch();
  let status = BUNDLED;
  /** Of the identity to which belongs what is in force. */
  let binding: string | null = null;
  let cancelTimer = () => {};

  async function initialize({ deferRefresh = false } = {}): Promise<RemoteConfigStatus> {
    const isCurrent = calls.begin();
    startAfresh(null);
    let delay = 0;
    try {
      const identity = await identify(getAIBrokerConfig(env));
      const cached = await cache.read(identity.binding);
      if (!isCurrent()) return status;
      binding = identity.binding;
      // Whoever works on the service wants to see what it says now.
      const mayServe = settings.environment !== 'local' && isAhead(cached.staleUntil);
      // A policy of the time before it named the integrations is replaced at once.
      if (mayServe && reuse(cached) && productPolicy.getDesktopProductPolicy()?.integrationDefinitions) {
        delay = timeUntil(cached.expiresAt);
      }
    } catch (error) {
      if (!isCurrent()) return status;
      status = { ...status, error: errorMessage(error) };
      delay = RETRY_MS;
    }
    if (!deferRefresh) scheduleRefresh(delay);
    return status;
  }

  async function refresh({ reuseFresh = false, recoversAccess = true } = {}): Promise<RemoteConfigStatus> {
    const isCurrent = calls.begin();
    try {
      const broker = getAIBrokerConfig(env);
      const identity = await identify(broker);
      if (!isCurrent()) return status;
      if (identity.binding !== binding) startAfresh(identity.binding);
      if (!identity.binding) return status;

      const cached = acceptable(await cache.read(identity.binding));
      if (!isCurrent()) return status;
      if (reuseFresh && cached.bundle?.manifest.productPolicy && isAhead(cached.expiresAt) && reuse(cached)) {
        scheduleRefresh(timeUntil(cached.expiresAt));
        return status;
      }

      const answer = await requestConfiguration(hostedSession.fetchBrokerRequest, {
        broker,
        identity,
        cached,
      });
      if (!isCurrent()) return status;
      if (answer.refused) return await giveUp(answer.refused, recoversAccess, isCurrent);

      const record = cacheRecord(answer, binding, now());
      applied.apply(answer.bundle);
      await cache.write(record);
      if (!isCurrent()) return status;
      status = statusOf(record, answer.isConfirmed ? 'validated_cache' : 'backend');
      scheduleRefresh(timeUntil(record.expiresAt));
    } catch (error) {
      if (!isCurrent()) return status;
      status = { ...status, error: errorMessage(error) };
      scheduleRefresh(RETRY_MS);
    }
    return status;
  }

  function identify({ baseURL, token }: Broker): Promise<HostedCacheIdentity> {
    const address = serviceAddress(baseURL);
    return resolveHostedCacheIdentity(hostedSession, /^https?:\/\//.test(address) ? address : '', token);
  }

  /** Every hosted feature asks this before its work, so it must cost nothing. */
  async function isInForce(): Promise<boolean> {
    const identity = await identify(getAIBrokerConfig(env)).catch(() => null);
    const belongsToUs = identity?.binding && identity.binding === binding;
    return Boolean(
      belongsToUs && !status.error && isAhead(status.expiresAt) && productPolicy.getDesktopProductPolicy(),
    );
  }

  /** What another identity was told is none of this one's business. */
  function startAfresh(nextBinding: string | null): void {
    applied.clear();
    status = BUNDLED;
    binding = nextBinding;
  }

  /** What was signed with another key, or has run out, must be sent anew and not merely confirmed. */
  function acceptable(cached: CachedConfiguration): CachedConfiguration {
    return cached.bundle && applied.accepts(cached.bundle) ? cached : NOTHING_CACHED;
  }

  function reuse(cached: CachedConfiguration): boolean {
    if (!cached.bundle) return false;
    try {
      applied.apply(cached.bundle);
      status = statusOf(cached, isAhead(cached.expiresAt) ? 'cache' : 'stale_cache');
      return true;
    } catch (error) {
      status = { ...status, error: errorMessage(error) };
      return false;
    }
  }

  /** The service refused this identity. For want of a valid token that may be mended, once. */
  async function giveUp(
    refusal: keyof typeof REFUSALS,
    recoversAccess: boolean,
    isCurrent: () => boolean,
  ): Promise<RemoteConfigStatus> {
    cancelTimer();
    applied.clear();
    status = REFUSALS[refusal];
    if (binding) await cache.clear(binding).catch(() => {});
    if (refusal === 403 || !recoversAccess || !isCurrent()) return status;
    const access = await hostedSession.restoreBrokerAccess({ forceRefresh: true }).catch(() => null);
    return access?.connected && isCurrent() ? refresh({ recoversAccess: false }) : status;
  }

  function scheduleRefresh(ms: number): void {
    cancelTimer();
    cancelTimer = schedule(() => void refresh(), Math.min(Math.max(ms, 0), LONGEST_WAIT_MS));
  }

  const timeUntil = (time: string | null) => Date.parse(time ?? '') - now();
  const isAhead = (time: string | null) => timeUntil(time) > 0;

  return Object.freeze({
    initializeRemoteDesktopConfig: initialize,
    async refreshRemoteDesktopConfig({ reuseFresh = false } = {}) {
      return reuseFresh && (await isInForce()) ? status : refresh({ reuseFresh });
    },
    remoteDesktopConfigStatus: () => status,
    remoteOverrides: applied.overrides,
  } satisfies RemoteConfig);
}

function statusOf(
  { bundle, fetchedAt, expiresAt }: CachedConfiguration,
  source: RemoteConfigSource,
): RemoteConfigStatus {
  return { source, version: bundle?.version ?? null, fetchedAt, expiresAt };
}

function cacheRecord(
  { bundle, etag, freshSeconds, staleSeconds }: ConfigurationDelivery,
  binding: string | null,
  now: number,
): CachedConfiguration {
  const timeAfter = (seconds: number) => new Date(now + seconds * 1000).toISOString();
  return {
    binding,
    etag,
    fetchedAt: timeAfter(0),
    expiresAt: timeAfter(freshSeconds),
    staleUntil: timeAfter(freshSeconds + staleSeconds),
    bundle,
  };
}
