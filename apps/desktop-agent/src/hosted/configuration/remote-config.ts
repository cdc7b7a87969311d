import { type Schedule, scheduleQuietly } from '#common/schedule.ts';
import type { RemoteConfigStatus } from '#shared/app/contract.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { RuntimeSettings } from '../../runtime/settings.ts';
import { type HostedCacheIdentity, resolveHostedCacheIdentity } from '../access/hosted-cache-identity.ts';
import { type Broker, getAIBrokerConfig, serviceAddress } from '../broker-config.ts';
import type { ProductPolicy } from '../policy/product-policy.ts';
import type { HostedSession } from '../session/hosted-session.ts';
import { type CachedConfiguration, createConfigurationCache, NOTHING_CACHED } from './configuration-cache.ts';
import { BUNDLED, REFUSALS, statusOf } from './remote-config-status.ts';
import { createAppliedConfiguration, type RemoteOverrides } from './remote-overrides.ts';
import { type ConfigurationDelivery, requestConfiguration } from './request-configuration.ts';

/** Keeps the service's signed configuration: the product policy and what is set beside it. */
export interface RemoteConfig {
  /** Brings back what was cached for this identity. */
  initializeRemoteDesktopConfig(options?: {
    /** Leaves it to the caller when the first refresh is due. */
    readonly deferRefresh?: boolean;
  }): Promise<RemoteConfigStatus>;
  /**
   * Asks the service for its configuration. What fails is told by the status, and what was in force stays. The next
   * refresh comes by itself.
   */
  refreshRemoteDesktopConfig(options?: {
    /** Asks the service only when what is cached is no longer fresh. */
    readonly reuseFresh?: boolean;
  }): Promise<RemoteConfigStatus>;
  remoteDesktopConfigStatus(): RemoteConfigStatus;
  remoteOverrides(): RemoteOverrides;
}

export interface RemoteConfigOptions {
  readonly settings: Pick<RuntimeSettings, 'baseRootDir' | 'environment' | 'runtimeVersion'>;
  readonly env: EnvironmentVariables;
  readonly productPolicy: ProductPolicy;
  readonly hostedSession: HostedSession;
  readonly now?: () => number;
  readonly schedule?: Schedule;
}

/** On whose behalf the service is asked. */
interface Asker extends HostedCacheIdentity {
  /** Stays the same when the token is renewed. */
  readonly device: string;
}

const NOBODY: Asker = Object.freeze({ binding: null, headers: {}, device: '' });
const RETRY_MS = 900_000;
const LONGEST_WAIT_MS = 86_400_000;

export function createRemoteConfig(options: RemoteConfigOptions): RemoteConfig {
  const { settings, env, productPolicy, hostedSession, now = Date.now, schedule = scheduleQuietly } = options;
  const cache = createConfigurationCache(settings.baseRootDir);
  const applied = createAppliedConfiguration(env, settings.runtimeVersion, productPolicy);
  const calls = createEpoch();
  let status = BUNDLED;
  let asker = NOBODY;
  let cancelTimer = () => {};

  async function initialize({ deferRefresh = false } = {}): Promise<RemoteConfigStatus> {
    const isCurrent = calls.begin();
    applied.clear();
    status = BUNDLED;
    let delay = 0;
    try {
      const identity = await identify(getAIBrokerConfig(env));
      const cached = await cache.read(identity.binding);
      if (!isCurrent()) return status;
      asker = identity;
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
      meet(identity);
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
        isNeeded: productPolicy.getDesktopProductPolicy() === null,
      });
      if (!isCurrent()) return status;
      if (answer.refused) return await giveUp(answer.refused, recoversAccess, isCurrent);

      const record = cacheRecord(answer, identity.binding, now());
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

  async function identify({ baseURL, token }: Broker): Promise<Asker> {
    const address = serviceAddress(baseURL);
    const endpoint = /^https?:\/\//.test(address) ? address : '';
    const identity = await resolveHostedCacheIdentity(hostedSession, endpoint, token);
    return { ...identity, device: JSON.stringify([endpoint, identity.headers]) };
  }

  /**
   * Changes on whose behalf the service is asked. What another device was told is none of this one's
   * business. A token that was merely renewed takes nothing away: running tasks need the policy while the
   * service is asked again.
   */
  function meet(next: Asker): void {
    if (next.device !== asker.device) {
      applied.clear();
      status = BUNDLED;
    }
    asker = next;
  }

  /**
   * Whether the configuration is in force. Every hosted feature asks this before its work, so it must cost
   * nothing.
   */
  async function isInForce(): Promise<boolean> {
    const { binding } = await identify(getAIBrokerConfig(env)).catch(() => NOBODY);
    if (!binding || binding !== asker.binding || status.error || !isAhead(status.expiresAt)) return false;
    return productPolicy.getDesktopProductPolicy() !== null;
  }

  /**
   * The kept configuration, if it can still be confirmed. What was signed with another key, or has run out,
   * must be sent anew.
   */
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

  /** Notes that the service refused this identity. For want of a valid token that may be mended, once. */
  async function giveUp(
    refusal: keyof typeof REFUSALS,
    recoversAccess: boolean,
    isCurrent: () => boolean,
  ): Promise<RemoteConfigStatus> {
    cancelTimer();
    applied.clear();
    status = REFUSALS[refusal];
    if (asker.binding) await cache.clear(asker.binding).catch(() => {});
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
