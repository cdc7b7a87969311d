import { isRecord } from '#shared/checks.ts';
import { SITE_URL_HOSTS } from '#shared/policy/site-url-contract.ts';
import { hasUserInfo } from '#shared/web/web-url.ts';
import type { ApiRequest } from '../../contracts/globals/api.ts';
import type { SiteUrlConfigGlobal, SiteUrlKey, SiteUrlTable } from '../../contracts/globals/utilities.ts';
import { policyUnavailable } from './policy-unavailable.ts';

/** The destinations that pages offer. The service chooses the page of each, never its host. */
const DESTINATION_HOSTS: Readonly<Record<SiteUrlKey, string>> = Object.freeze({
  atlassianHome: SITE_URL_HOSTS.atlassianHome,
  atlassianAdmin: SITE_URL_HOSTS.atlassianAdmin,
  atlassianApiTokens: SITE_URL_HOSTS.atlassianApiTokens,
  calendarHome: SITE_URL_HOSTS.calendarHome,
  docsHome: SITE_URL_HOSTS.docsHome,
  driveHome: SITE_URL_HOSTS.driveHome,
  gmailHome: SITE_URL_HOSTS.gmailHome,
  gmailInbox: SITE_URL_HOSTS.gmailInbox,
  googleCloudConsole: SITE_URL_HOSTS.googleCloudConsole,
  googleWorkspaceAdmin: SITE_URL_HOSTS.googleWorkspaceAdminUsers,
  slackHome: SITE_URL_HOSTS.slackHome,
  spotifyHome: SITE_URL_HOSTS.spotifyHome,
  stripeHome: SITE_URL_HOSTS.stripeHome,
  stripeBalance: SITE_URL_HOSTS.stripeBalance,
  youtubeMusicHome: SITE_URL_HOSTS.youtubeMusicHome,
});

const KEYS = Object.keys(DESTINATION_HOSTS) as SiteUrlKey[];
const ALIASES: Readonly<Record<string, SiteUrlKey>> = { googleWorkspaceAdminUsers: 'googleWorkspaceAdmin' };

const RETRY_MS = 5_000;
const SOONEST_REFRESH_MS = 1_000;
const LATEST_REFRESH_MS = 60_000;

interface Refresh {
  pending?: Promise<unknown>;
  timer?: ReturnType<typeof setTimeout>;
}

/** Addresses of outside pages that the service sets and that run out unless they are refreshed. */
export function createSiteUrlConfig(defaultRequest: () => ApiRequest | undefined): SiteUrlConfigGlobal {
  const refreshes = new WeakMap<SiteUrlTable, Refresh>();

  function load<Target extends SiteUrlTable>(target: Target, request = defaultRequest()): Promise<Target> {
    if (!request) return Promise.resolve(target);
    const refresh = refreshes.get(target) ?? {};
    refreshes.set(target, refresh);
    refresh.pending ??= refreshOnce(target, request, refresh).finally(() => {
      refresh.pending = undefined;
    });
    return refresh.pending.then(() => target);
  }

  async function refreshOnce(target: SiteUrlTable, request: ApiRequest, refresh: Refresh) {
    const payload = await fetchPayload(request);
    apply(target, payload);
    const timeLeft = Number(payload.expiresAt) - Date.now();
    const delay =
      timeLeft > 0 ? Math.min(Math.max(timeLeft, SOONEST_REFRESH_MS), LATEST_REFRESH_MS) : RETRY_MS;
    clearTimeout(refresh.timer);
    refresh.timer = setTimeout(() => void load(target, request), delay);
  }

  return Object.freeze({ apply, load, resolve });
}

function apply<Target extends SiteUrlTable>(target: Target, payload: unknown): Target {
  const source = isRecord(payload) && payload.siteUrls !== undefined ? payload.siteUrls : payload;
  if (!target || !isRecord(source)) return target;
  for (const key of KEYS) Reflect.deleteProperty(target, key);

  const expiresAt = isRecord(payload) ? payload.expiresAt : undefined;
  if (typeof expiresAt !== 'number' || !Number.isFinite(expiresAt) || expiresAt <= Date.now()) return target;

  for (const [name, value] of Object.entries(source)) {
    const key = ALIASES[name] ?? KEYS.find((known) => known === name);
    const address = key && acceptedAddress(key, value);
    if (!address) continue;
    Object.defineProperty(target, key, {
      get: () => (Date.now() < expiresAt ? address : undefined),
      enumerable: true,
      configurable: true,
    });
  }
  return target;
}

function resolve(target: SiteUrlTable, keyOrUrl: string): string {
  const key = KEYS.find((known) => known === keyOrUrl);
  if (!key) return keyOrUrl;
  const address = target?.[key];
  if (!address) throw policyUnavailable('Refresh navigation settings before continuing.');
  return address;
}

async function fetchPayload(request: ApiRequest): Promise<Record<string, unknown>> {
  try {
    const response = await request('/api/config/site-urls');
    const payload: unknown = response.ok ? await response.json() : null;
    if (isRecord(payload)) return payload;
  } catch {
    // The service is away: without an answer the table holds no address.
  }
  return { siteUrls: {}, expiresAt: 0 };
}

function acceptedAddress(key: SiteUrlKey, value: unknown): string | undefined {
  const url = URL.parse(String(value ?? ''));
  const accepted = url?.protocol === 'https:' && url.host === DESTINATION_HOSTS[key] && !hasUserInfo(url);
  return accepted ? url.href : undefined;
}
