/*
 * Loads signed catalogs from the hosted service and keeps the last good envelope of each in a
 * versioned file. A load first settles its session, then answers from the file while the copy is
 * fresh, or else joins or starts a refresh. A refresh fetches, verifies and stores the envelope,
 * and falls back to the stored copy when the service can't be reached or is overloaded. Both ways
 * pass through the same verification, so a stored envelope is checked again on each use. Each
 * loader tracks the binding that asked last, and work for any other binding fails before it is
 * stored or returned from the file.
 */
import { join } from 'node:path';
import { isSignedText, SIGNATURE, serviceKey } from '#common/service-signature.ts';
import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import {
  AGENT_CAPABILITIES_HEADER,
  CATALOG_CONTRACT_HEADER,
  CURRENT_CATALOG_CONTRACT,
  MAX_AGENT_CATALOG_BYTES,
} from '#shared/catalog/catalog-request.ts';
import { matches, membersOf } from '#shared/checks.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { isLocalHostedService } from '#shared/processes/own-listener.ts';
import type { CatalogOrigin } from '#shared/skills/contract.ts';
import { resolveHostedCacheIdentity } from '../../hosted/access/hosted-cache-identity.ts';
import { type Broker, brokerServiceBaseUrl, getAIBrokerConfig } from '../../hosted/broker-config.ts';
import { hasServiceAccess, type ServiceSession } from '../../hosted/service-request.ts';

/** What this desktop can do with agents. */
export const AGENT_CAPABILITIES: readonly string[] = Object.freeze([
  'workflow.launch.v1',
  'job_search.chat.v1',
  'mcp.connection.v1',
  'cookies.controls.v1',
  'forms.assistance.v1',
  'writing.assistant.v1',
]);

/**
 * Below this age a stored copy is served without asking the service.
 */
const FRESH_MS = 300_000;
/**
 * How far the service's clock may run ahead of this one before its catalog counts as issued in the
 * future.
 */
const CLOCK_SKEW_MS = 300_000;
const LONGEST_LIFETIME_MS = 86_400_000;
const REQUEST_TIMEOUT_MS = 5000;

export interface CatalogTools {
  readonly rootDir: string;
  readonly env: EnvironmentVariables;
  readonly hostedSession: ServiceSession;
  readonly now?: () => number;
}

export interface CatalogOptions {
  /** A stored copy of any age answers at once, and is refreshed behind the caller's back. */
  readonly staleWhileRevalidate?: boolean;
  readonly forceRefresh?: boolean;
}

interface Dated {
  readonly issuedAt: string;
  readonly expiresAt: string;
}

interface CatalogType<Catalog> {
  readonly path: string;
  readonly cacheFile: string;
  /** The rules of the catalog. They are slow to load, so none are before there is a catalog to check. */
  contract(): Promise<
    readonly [validate: (value: unknown) => Catalog, canonical: (value: unknown) => string]
  >;
}

export type SignedCatalogs = ReturnType<typeof createSignedCatalogs>;

/** The three catalogs of the hosted service. Nothing comes out of them that the service did not sign. */
export function createSignedCatalogs(tools: CatalogTools) {
  return Object.freeze({
    agents: createCatalogLoader(tools, {
      path: 'agents/v1/catalog',
      cacheFile: 'agent-catalog-cache.json',
      async contract() {
        const rules = await import('#shared/catalog/agent-catalog.ts');
        return [rules.validateAgentCatalog, rules.canonicalAgentCatalog];
      },
    }),
    community: createCatalogLoader(tools, {
      path: 'agents/v1/community/catalog',
      cacheFile: 'community-agent-catalog-cache.json',
      async contract() {
        const rules = await import('#shared/catalog/community-agent-catalog.ts');
        return [rules.validateCommunityAgentCatalog, rules.canonicalCommunityAgentCatalog];
      },
    }),
    workflows: createCatalogLoader(tools, {
      path: 'workflows/v1/catalog',
      cacheFile: 'workflow-catalog-cache.json',
      async contract() {
        const rules = await import('#shared/catalog/workflow-catalog.ts');
        return [rules.validateWorkflowCatalog, rules.canonicalWorkflowCatalog];
      },
    }),
  });
}

interface Cache {
  /** The account and device that the envelope was fetched for. */
  readonly binding: string | null;
  /**
   * Local time in milliseconds, taken before the request went out.
   */
  readonly fetchedAt: number;
  readonly envelope: unknown;
}

const EMPTY: Cache = { binding: null, fetchedAt: 0, envelope: null };

const CACHE: VersionedStoreOptions<Cache> = {
  version: 2,
  holds: null,
  createDefault: () => EMPTY,
  // Drops a file whose binding did not cover the device.
  migrate: (stored, version) => (version < 2 ? { ...EMPTY } : stored),
  // A file without a binding may hold no envelope. With one, the binding must be 64 lowercase hex
  // digits, and the time must be finite or the age could not be worked out.
  validate({ binding, fetchedAt, envelope }) {
    const isBound = binding === null ? !envelope : matches(binding, /^[0-9a-f]{64}$/);
    if (!isBound || !Number.isFinite(fetchedAt)) throw new Error('Invalid agent catalog cache.');
  },
};

/** Who asks for a catalog, and where. */
interface Session {
  readonly broker: Broker;
  readonly endpoint: string;
  readonly binding: string | null;
  readonly headers: Readonly<Record<string, string>>;
}

function createCatalogLoader<Catalog extends Dated>(tools: CatalogTools, type: CatalogType<Catalog>) {
  type Loaded = Catalog & { readonly source: CatalogOrigin };
  const { env, hostedSession, now = Date.now } = tools;
  const file = join(tools.rootDir, 'data', type.cacheFile);
  // Refreshes under way, by binding, so that loads of one identity share a request and those of
  // different identities never do.
  const refreshes = new Map<Session['binding'], Promise<Loaded>>();
  let loads = 0;
  // The binding of the highest-numbered load whose identity is known. It belongs to this loader
  // alone, so a load of one catalog can't supersede a load of another.
  let latest: { readonly load: number; readonly binding: Session['binding'] } = { load: 0, binding: null };

  return async function loadCatalog({
    staleWhileRevalidate,
    forceRefresh,
  }: CatalogOptions = {}): Promise<Loaded> {
    const session = await openSession();
    // A forced refresh skips the file, even when a stale copy would have been welcome.
    const stored = forceRefresh ? null : await storedCopy(session);
    // The age turns negative when the clock was set back after the fetch. Such a copy isn't fresh:
    // with now at 1,000 and fetchedAt at 5,000 the age is -4,000, and the service is asked.
    const age = stored ? now() - stored.fetchedAt : -1;
    if (!stored || !(staleWhileRevalidate || (age >= 0 && age < FRESH_MS))) {
      // Callers that share a refresh get the same object, so each takes a clone and can't change
      // another's catalog.
      return structuredClone(await sharedRefresh(session));
    }
    // Reading and verifying took time, in which another account may have asked.
    requireLatest(session);
    // Nobody awaits this refresh, so its failure must be swallowed here or it would surface as an
    // unhandled rejection.
    if (staleWhileRevalidate) sharedRefresh(session).catch(() => {});
    return { ...stored.catalog, source: 'cache' };
  };

  async function openSession(): Promise<Session> {
    if (!hasServiceAccess(env)) throw new Error('Sign in to load the agent marketplace.');
    const endpoint = `${brokerServiceBaseUrl(env)}/${type.path}`;
    if (!isTrusted(URL.parse(endpoint), env))
      throw new Error('Agent catalog requires a trusted HTTPS backend.');
    const broker = getAIBrokerConfig(env);
    // The number is drawn before the wait, because identities can resolve out of order. If load 1
    // resolves after load 2, then 1 > 2 fails and the newer binding stays.
    const load = ++loads;
    const identity = await resolveHostedCacheIdentity(hostedSession, endpoint, broker.token);
    if (load > latest.load) latest = { load, binding: identity.binding };
    return { broker, endpoint, ...identity };
  }

  /** Fails once another account has asked since. Loads under one identity never get in each other's way. */
  function requireLatest({ binding }: Session): void {
    if (latest.binding !== binding) throw new Error('Catalog request was superseded by a newer session.');
  }

  async function storedCopy({ binding }: Session) {
    const cache = await readVersionedStore(file, CACHE);
    // Another identity's copy counts as none. The envelope is tested too, since the empty cache
    // has a null binding that could equal the session's.
    if (cache.binding !== binding || !cache.envelope) return null;
    // Any failed check, be it signature, lifetime or a missing key, makes the copy count as
    // absent, so the caller goes on to the service or reports the outage.
    return verify(cache.envelope).then(
      (catalog) => ({ catalog, fetchedAt: cache.fetchedAt }),
      () => null,
    );
  }

  function sharedRefresh(session: Session): Promise<Loaded> {
    // The cleanup in finally runs no sooner than a later microtask, so the entry is set below
    // before it can be deleted. Failed refreshes are removed as well, which lets the next load try
    // again.
    const running =
      refreshes.get(session.binding) ?? refresh(session).finally(() => refreshes.delete(session.binding));
    refreshes.set(session.binding, running);
    return running;
  }

  async function refresh(session: Session): Promise<Loaded> {
    const { binding } = session;
    // Taken before the request, so a slow reply makes the copy look older and never fresher than
    // it is.
    const fetchedAt = now();
    // A timeout, a redirect, a lost connection and a body that breaks off all end as null here,
    // and so lead to the offline copy.
    const reply = await request(session).catch(() => null);
    if (!reply) return offlineCopy(session, 'is unavailable. Connect to the internet and try again.');
    const { status, text } = reply;
    if (status === 429 || status >= 500) {
      return offlineCopy(session, 'is temporarily unavailable. Try again shortly.');
    }
    if (status === 401 || status === 403) {
      // A session that was revoked leaves no copy to go on with.
      await updateVersionedStore(file, CACHE, (cache) => (cache.binding === binding ? EMPTY : cache));
    }
    // Other refusals, such as 404, also end here, but leave the stored copy in place. None of them
    // falls back to it.
    if (status < 200 || status > 299) throw new Error('Catalog access failed. Sign in and try again.');
    if (text === null) throw new Error('Agent catalog exceeds the size limit.');

    const { ok, envelope } = membersOf(JSON.parse(text));
    if (ok !== true) throw new Error('Invalid agent catalog response.');
    const catalog = await verify(envelope);
    await updateVersionedStore(file, CACHE, () => {
      // Checked inside the update, as the session may have changed during the request. Throwing
      // here keeps an overtaken refresh from returning its envelope to the store.
      requireLatest(session);
      return { binding, fetchedAt, envelope };
    });
    return { ...catalog, source: 'backend' };
  }

  async function offlineCopy(session: Session, trouble: string): Promise<Loaded> {
    const stored = await storedCopy(session);
    if (!stored) throw new Error(`Agent marketplace ${trouble}`);
    requireLatest(session);
    return { ...stored.catalog, source: 'offline_cache' };
  }

  async function request({ broker, endpoint, headers }: Session) {
    // The timeout spans reading the body as well as waiting for the headers.
    const options: RequestInit = {
      headers: {
        ...headers,
        [CATALOG_CONTRACT_HEADER]: CURRENT_CATALOG_CONTRACT,
        [AGENT_CAPABILITIES_HEADER]: AGENT_CAPABILITIES.join(','),
      },
      redirect: 'error',
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    };
    // A copy belongs to the token that fetched it, so no other token may take its place on the way.
    const response = await hostedSession.fetchBrokerRequest(broker, endpoint, options, {
      restoreAccess: false,
    });
    return { status: response.status, text: await boundedText(response) };
  }

  async function verify(envelope: unknown): Promise<Catalog> {
    const publicKey = env.ORVAN_CONFIG_SIGNING_PUBLIC_KEY?.trim();
    if (!publicKey)
      throw new Error('Agent catalog verification is not configured. Update or reconnect the app.');
    const { catalog: signed, signature } = membersOf(envelope);
    const { algorithm, value } = membersOf(signature);
    // One error serves for a wrong algorithm, a misshapen value and a signature that doesn't
    // match.
    const forged = new Error('Invalid agent catalog signature.');
    if (algorithm !== 'Ed25519' || !matches(value, SIGNATURE)) throw forged;
    const [validate, canonical] = await type.contract();
    const catalog = validate(signed);
    // The signature covers the canonical text of the validated catalog, not the JSON as it
    // arrived, so what is returned is what was checked.
    if (!isSignedText(canonical(catalog), value, serviceKey(publicKey))) throw forged;
    if (isAlive(catalog, now())) return catalog;
    throw new Error('Agent catalog has expired or has an invalid lifetime. Reconnect to refresh it.');
  }
}

function isAlive({ issuedAt, expiresAt }: Dated, now: number): boolean {
  const [begin, end] = [Date.parse(issuedAt), Date.parse(expiresAt)];
  // With the clock at 12:00, a catalog issued at 12:04 passes and one issued at 12:06 fails. The
  // end gets no such leeway. An unreadable date parses to NaN, which fails every comparison.
  return begin <= now + CLOCK_SKEW_MS && end > now && end > begin && end - begin <= LONGEST_LIFETIME_MS;
}

/**
 * Whether an address can be trusted. Plain HTTP only leads to the service on this machine, which in a release
 * is the host's own.
 */
function isTrusted(url: URL | null, env: EnvironmentVariables): boolean {
  // Credentials, a query or a fragment rule an address out, even over HTTPS.
  if (!url || url.username || url.password || url.search || url.hash) return false;
  if (url.protocol === 'https:' || isLocalHostedService(url.href)) return true;
  const isOwnMachine = ['localhost', '127.0.0.1', '[::1]'].includes(url.hostname);
  // An unset or empty environment name counts as local.
  return isOwnMachine && ['local', 'test'].includes(env.ORVAN_ENV || 'local');
}

/** The text of an answer. Null for a body that is too large, which is never held whole. */
async function boundedText({ body, headers }: Response): Promise<string | null> {
  // Spares the download when the size is declared. A missing header reads as 0 and passes, so the
  // loop below still has to count.
  if (Number(headers.get('content-length')) > MAX_AGENT_CATALOG_BYTES) {
    await body?.cancel();
    return null;
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body ?? []) {
    size += chunk.byteLength;
    // Leaving the loop early also cancels the rest of the stream. A body of exactly the limit is
    // accepted.
    if (size > MAX_AGENT_CATALOG_BYTES) return null;
    chunks.push(chunk);
  }
  // Decoded only once joined, because a multi-byte character may be split between two chunks.
  return Buffer.concat(chunks).toString();
}
