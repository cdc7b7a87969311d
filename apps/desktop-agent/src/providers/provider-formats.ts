// Display wording of a few providers, from the hosted service: fetched when first needed, kept as long as the reply
// says, and only ever shown to the account and device that it was fetched for.
import { join } from 'node:path';

import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { isIntegerWithin, isOneOf, matches, membersOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { validateChartmogulLabelFormat } from '#shared/providers/chartmogul-format.ts';
import type { FormatSnapshot } from '#shared/providers/contract.ts';
import { projectJiraDisplayFormat } from '#shared/providers/jira-format.ts';
import { resolveHostedCacheIdentity } from '../hosted/access/hosted-cache-identity.ts';
import { brokerServiceBaseUrl, getAIBrokerConfig } from '../hosted/broker-config.ts';
import { policyUnavailable } from '../hosted/policy/product-policy.ts';
import type { LocalIdentity } from '../hosted/session/local-identity.ts';
import type { RouteHandler } from '../runtime/route.ts';
import { decodeTarget } from '../runtime/route-target.ts';
import { sendJson } from '../runtime/send-json.ts';
import type { Formats, ProviderFormats } from './types.ts';

const ROUTE_PREFIX = '/api/provider-format/';
const REQUEST_MS = 5000;

type Provider = keyof Formats;

const SOURCES: {
  readonly [Name in Provider]: { path: string; accept(format: unknown): Formats[Name] | null };
} = {
  jira: { path: '/config/v1/provider/jira', accept: projectJiraDisplayFormat },
  chartmogul: { path: '/config/v2/provider/chartmogul', accept: validateChartmogulLabelFormat },
};

interface CachedFormat {
  readonly binding: string | null;
  readonly etag: string | null;
  readonly fetchedAt: string | null;
  /** From then on it is asked for again, and served meanwhile. */
  readonly expiresAt: string | null;
  /** From then on it is not served at all. */
  readonly staleUntil: string | null;
  readonly format: unknown;
}

const NOTHING: CachedFormat = Object.freeze({
  binding: null,
  etag: null,
  fetchedAt: null,
  expiresAt: null,
  staleUntil: null,
  format: null,
});

const STORE: VersionedStoreOptions<CachedFormat> = {
  version: 3,
  holds: null,
  createDefault: () => NOTHING,
  migrate: (stored, version) => (version < 3 ? NOTHING : stored),
  validate({ binding, format }) {
    if (binding !== null && !matches(binding, /^[0-9a-f]{64}$/))
      throw new Error('Cached provider format binding is invalid.');
    if (format !== null && !format) throw new Error('Cached provider format is invalid.');
    if (format && !binding) throw new Error('Cached provider format is unbound.');
  },
};

/** Who asks for a format, and where. */
interface Asker {
  readonly provider: Provider;
  readonly url: string;
  readonly binding: string;
  readonly headers: Readonly<Record<string, string>>;
}

export function createProviderFormats({
  rootDir,
  env,
  hostedSession,
  now = Date.now,
}: {
  readonly rootDir: string;
  readonly env: EnvironmentVariables;
  readonly hostedSession: Pick<LocalIdentity, 'getLocalIdentityHeaders'>;
  readonly now?: () => number;
}): ProviderFormats {
  let requests = 0;
  const newest = new Map<Provider, { readonly request: number; readonly binding: string }>();
  const refreshes = new Map<string, Promise<CachedFormat>>();
  const fileOf = (provider: Provider) => join(rootDir, 'data', 'provider-formats', `${provider}.local.json`);
  const isNewest = ({ provider, binding }: Asker) => newest.get(provider)?.binding === binding;

  async function ensureProviderFormatSnapshot<Name extends Provider>(
    provider: Name,
  ): Promise<FormatSnapshot<Formats[Name]>> {
    const record = await currentRecord(provider).catch(() => NOTHING);
    const format = accepted(provider, record.format);
    if (!format) throw policyUnavailable('Refresh provider configuration before continuing.');
    return { format, expiresAt: timeOf(record.staleUntil), refreshAfter: timeOf(record.expiresAt) };
  }

  async function currentRecord(provider: Provider): Promise<CachedFormat> {
    const asker = await identify(provider);
    if (!asker) return NOTHING;
    const stored = await readVersionedStore(fileOf(provider), STORE);
    if (!isNewest(asker)) return NOTHING;
    const usable = stored.binding === asker.binding && accepted(provider, stored.format) ? stored : NOTHING;
    if (timeOf(usable.staleUntil) <= now()) return refreshOnce(asker, usable);
    if (timeOf(usable.expiresAt) <= now()) refreshOnce(asker, usable).catch(() => {});
    return usable;
  }

  /** Null without access to the service. The latest request decides whose cache it is. */
  async function identify(provider: Provider): Promise<Asker | null> {
    const request = ++requests;
    const base = brokerServiceBaseUrl(env);
    const { token } = getAIBrokerConfig(env);
    const url = /^https?:\/\//.test(base) ? base + SOURCES[provider].path : '';
    const { binding, headers } = await resolveHostedCacheIdentity(hostedSession, url, token);
    if (!binding) return null;
    if (request > (newest.get(provider)?.request ?? 0)) newest.set(provider, { request, binding });
    return { provider, url, binding, headers: { ...headers, authorization: `Bearer ${token}` } };
  }

  function refreshOnce(asker: Asker, usable: CachedFormat): Promise<CachedFormat> {
    const { binding } = asker;
    const running = refreshes.get(binding) ?? refresh(asker, usable).finally(() => refreshes.delete(binding));
    refreshes.set(binding, running);
    return running;
  }

  async function refresh(asker: Asker, usable: CachedFormat): Promise<CachedFormat> {
    const { provider, binding } = asker;
    const write = (change: (stored: CachedFormat) => CachedFormat) =>
      updateVersionedStore(fileOf(provider), STORE, (stored) => (isNewest(asker) ? change(stored) : stored));
    const response = await fetch(asker.url, {
      headers: { ...asker.headers, ...(usable.etag && { 'if-none-match': usable.etag }) },
      signal: AbortSignal.timeout(REQUEST_MS),
    });
    const body = membersOf(await response.json().catch(() => null));
    if (response.status === 401 || response.status === 403)
      await write((stored) => (stored.binding === binding ? NOTHING : stored));

    const isNew = response.ok && body.ok === true && (body.provider ?? provider) === provider;
    const { format, etag } =
      response.status === 304
        ? usable
        : { format: isNew && accepted(provider, body.format), etag: response.headers.get('etag') };
    const times = lifetime(response.headers.get('cache-control') ?? '', now());
    if (!format || !times) return NOTHING;
    const record = { binding, etag, ...times, format };
    await write(() => record);
    return isNewest(asker) ? record : NOTHING;
  }

  return Object.freeze({
    ensureProviderFormatSnapshot,
    ensureProviderFormat: async (provider) => (await ensureProviderFormatSnapshot(provider)).format,
  } satisfies ProviderFormats);
}

function accepted<Name extends Provider>(provider: Name, format: unknown): Formats[Name] | null {
  try {
    return SOURCES[provider].accept(format);
  } catch {
    return null;
  }
}

/** Null unless the reply says both how long it is fresh and how much longer it may serve. */
function lifetime(cacheControl: string, fetchedAt: number) {
  const seconds = (name: string) =>
    Number(new RegExp(`(?:^|[,\\s])${name}=(\\d+)(?:$|[,\\s])`).exec(cacheControl)?.[1]);
  const fresh = seconds('max-age');
  const stale = seconds('stale-while-revalidate');
  if (!isIntegerWithin(fresh, 0, 86_400) || !isIntegerWithin(stale, 0, 604_800)) return null;
  const after = (passed: number) => new Date(fetchedAt + passed * 1000).toISOString();
  return { fetchedAt: after(0), expiresAt: after(fresh), staleUntil: after(fresh + stale) };
}

function timeOf(text: string | null): number {
  return Date.parse(text ?? '') || 0;
}

export function createProviderFormatRouteHandler(formats: ProviderFormats): RouteHandler {
  return async ({ method, url }, reply) => {
    if (method !== 'GET' || !url.startsWith(ROUTE_PREFIX)) return false;
    const provider = decodeTarget(url.slice(ROUTE_PREFIX.length).split('?', 1)[0] ?? '');
    if (!isOneOf(provider, Object.keys(SOURCES) as Provider[])) {
      sendJson(reply, 404, { ok: false, error: `No provider format is available for ${provider}.` });
      return true;
    }
    try {
      sendJson(reply, 200, { ok: true, provider, ...(await formats.ensureProviderFormatSnapshot(provider)) });
    } catch (error) {
      sendJson(reply, 503, { ok: false, code: 'PRODUCT_POLICY_UNAVAILABLE', error: errorMessage(error) });
    }
    return true;
  };
}
