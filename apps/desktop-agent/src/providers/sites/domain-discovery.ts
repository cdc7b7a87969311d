import { join } from 'node:path';

import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { isRecord } from '#shared/checks.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import { discoveryFailure } from '#shared/providers/discovery-failure.ts';
import type { McpDiscovery, McpServerCandidate } from '#shared/providers/site-access.ts';
import { discoveryDomain } from '#shared/web/discovery-domain.ts';
import type { ProviderCatalog } from '../neighbours.ts';
import type { ProviderDirectory } from '../types.ts';
import type { HostedDiscovery } from './hosted-discovery.ts';

/** The version of the rules for finding servers. A result that was found by others is looked up again. */
const DISCOVERY_REVISION = 6;
const DAY_MS = 86_400_000;
const LIFETIMES = new Map([
  ['available', 7 * DAY_MS],
  ['not_found', DAY_MS],
]);
const LIFETIME_IN_DOUBT = 5 * 60_000;
const MOST_DOMAINS = 2000;
const MOST_DIAGNOSTICS = 24;
const MOST_SERVERS = 20;

type Findings = Required<Pick<McpDiscovery, 'status' | 'servers' | 'source' | 'diagnostics'>>;

interface DomainResult extends Required<McpDiscovery> {
  readonly siteScanComplete: true;
  readonly discoveryRevision: number;
}

const CACHE: VersionedStoreOptions<{ domains: Record<string, DomainResult> }> = {
  version: 1,
  holds: null,
  createDefault: () => ({ domains: {} }),
  validate({ domains }) {
    if (!isRecord(domains)) throw new Error('Invalid MCP discovery cache');
  },
};

export type DomainMcpDiscovery = ReturnType<typeof createDomainMcpDiscovery>;

/** Which MCP servers serve a website or match a name. Finding one connects nothing. */
export function createDomainMcpDiscovery({
  rootDir,
  directory,
  catalog,
  hosted,
  now = Date.now,
}: {
  readonly rootDir: string;
  readonly directory: Pick<ProviderDirectory, 'bundledProviderConnectionsForSearch'>;
  readonly catalog: () => Pick<ProviderCatalog, 'ensureCatalogProvider'>;
  readonly hosted: Pick<HostedDiscovery, 'hasAccess' | 'discoverPublicSiteMcp' | 'searchPublicMcpRegistry'>;
  readonly now?: () => number;
}) {
  const file = join(rootDir, 'data', 'domain-mcp-discovery.json');
  const lookups = new Map<string, Promise<DomainResult>>();

  async function discover(origin: string, { refresh = false } = {}): Promise<McpDiscovery> {
    const domain = discoveryDomain(origin);
    if (!domain) return { status: 'unsupported', servers: [] };
    const key = `${domain} ${refresh}`;
    const lookup = lookups.get(key) ?? lookUp(domain, refresh).finally(() => lookups.delete(key));
    lookups.set(key, lookup);
    return lookup;
  }

  async function lookUp(domain: string, refresh: boolean): Promise<DomainResult> {
    const cached = refresh ? undefined : (await readVersionedStore(file, CACHE)).domains[domain];
    if (
      cached?.siteScanComplete &&
      cached.discoveryRevision === DISCOVERY_REVISION &&
      cached.expiresAt > now()
    )
      return cached;

    const findings = await scan(domain);
    const status =
      findings.servers.length > 0
        ? 'available'
        : findings.diagnostics.length > 0
          ? 'unavailable'
          : findings.status;
    const checkedAt = now();
    const result: DomainResult = {
      ...findings,
      siteScanComplete: true,
      domain,
      status,
      diagnostics: findings.diagnostics.slice(0, MOST_DIAGNOSTICS),
      discoveryRevision: DISCOVERY_REVISION,
      checkedAt,
      expiresAt: checkedAt + (LIFETIMES.get(status) ?? LIFETIME_IN_DOUBT),
    };
    // What could not be asked for want of an account is asked as soon as there is one.
    if (!hosted.hasAccess()) return result;
    await updateVersionedStore(file, CACHE, ({ domains }) => {
      const newestFirst = Object.entries({ ...domains, [domain]: result }).sort(
        ([, a], [, b]) => b.checkedAt - a.checkedAt,
      );
      return { domains: Object.fromEntries(newestFirst.slice(0, MOST_DOMAINS)) };
    });
    return result;
  }

  /**
   * Looks for the servers of a site, reviewed providers first. The hosted service hears of a site only when
   * none of them serves it.
   */
  async function scan(domain: string): Promise<Findings> {
    const diagnostics: unknown[] = [];
    const noting = (stage: string) => (error: unknown) =>
      void diagnostics.push(discoveryFailure(stage, error));
    const servesSite = (provider: ProviderConnection) => discoveryDomain(provider.websiteUrl) === domain;

    const own = directory
      .bundledProviderConnectionsForSearch(domain)
      .filter(servesSite)
      .slice(0, MOST_SERVERS);
    if (own.length === 0) {
      const installed = await catalog()
        .ensureCatalogProvider(domain, { installedOnly: true })
        .catch(noting('catalog'));
      if (installed && servesSite(installed)) own.push(installed);
    }
    if (own.length > 0)
      return { status: 'available', source: 'first_party', servers: own.map(firstParty), diagnostics };

    const reply = await hosted.discoverPublicSiteMcp(domain).catch(noting('registry'));
    if (!reply) return { status: 'unavailable', source: 'official_mcp_registry', servers: [], diagnostics };
    return {
      status: reply.status ?? (reply.complete ? 'not_found' : 'unavailable'),
      source: reply.source ?? 'site_documentation',
      servers: reply.servers,
      diagnostics: [...diagnostics, ...reply.diagnostics],
    };
  }

  async function search(text: string): Promise<McpDiscovery> {
    const query = text.trim().slice(0, 80);
    if (!query) return { status: 'empty', servers: [] };
    const reviewed = directory.bundledProviderConnectionsForSearch(query).map((provider) => ({
      ...foundByName(provider, provider.endpoint),
      name: `${provider.label} MCP Server`,
      registryName: `orvanta.reviewed/${provider.id}`,
    }));
    const [downloaded, registry] = await Promise.all([
      catalog()
        .ensureCatalogProvider(query)
        .catch(() => null),
      hosted.searchPublicMcpRegistry(query).catch(() => null),
    ]);
    const own = downloaded ? [...reviewed, foundByName(downloaded, downloaded.websiteUrl)] : reviewed;
    const byEndpoint = new Map<string, McpServerCandidate>(own.map((server) => [server.endpoint, server]));
    for (const server of registry?.servers ?? []) {
      if (!byEndpoint.has(server.endpoint)) byEndpoint.set(server.endpoint, server);
    }
    const servers = [...byEndpoint.values()].slice(0, MOST_SERVERS);
    return { status: servers.length > 0 ? 'available' : (registry?.status ?? 'unavailable'), servers };
  }

  return Object.freeze({ discover, search });
}

function firstParty({ label, endpoint, packageId, id }: ProviderConnection): McpServerCandidate {
  return {
    name: label,
    endpoint,
    transport: 'streamable-http',
    source: 'first_party',
    registryName: packageId ?? id,
  };
}

function foundByName(provider: ProviderConnection, site: unknown): McpServerCandidate {
  return {
    ...firstParty(provider),
    domain: discoveryDomain(site),
    oauthClientSetup: provider.oauthClientSetup ?? null,
  };
}
