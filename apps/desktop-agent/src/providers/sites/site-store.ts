import {
  isProviderRoutable,
  type SiteMcpConnection,
  transitionProviderConnection,
} from '#shared/providers/connection.ts';
import { labelsToldApart, siteNameIn } from '#shared/providers/namesakes.ts';
import type { McpServerCandidate } from '#shared/providers/site-access.ts';
import { discoveryDomain } from '#shared/web/discovery-domain.ts';
import { siteName } from '#shared/web/site-name.ts';
import { siteMcpConnectionId } from '../directory.ts';
import { providerDisplayLabel } from '../display-label.ts';
import { openKeyedStore } from '../keyed-store.ts';
import type { DiscoveryOptions, SiteMcpStore } from '../types.ts';

export function createSiteMcpStore(rootDir: string): SiteMcpStore {
  const store = openKeyedStore<SiteMcpConnection>(rootDir, 'site-mcp-connections.json', {
    holds: 'connections',
    invalid: 'Invalid site connections store.',
  });

  async function all(): Promise<Readonly<Record<string, SiteMcpConnection>>> {
    const connections = await store.all();
    const labels = labelsToldApart(Object.values(connections));
    return Object.fromEntries(
      Object.entries(connections).map(([id, connection], index) => [
        id,
        { ...connection, label: labels[index] ?? connection.label },
      ]),
    );
  }

  const taskRoutable = async () => Object.values(await all()).filter(isProviderRoutable);

  return Object.freeze({
    siteMcpConnections: all,
    taskRoutableSiteMcpConnections: taskRoutable,
    findTaskRoutableSiteMcp: async (service, options) => match(await taskRoutable(), service, options),
    saveSiteMcpConnection: (connection) =>
      store.update(connection.connectionId, (stored) => transitionProviderConnection(stored, connection)),
    async updateExistingSiteMcpConnection({ connectionId, approvedAt, attemptId }, update) {
      await store.update(connectionId, (stored) =>
        stored && stored.approvedAt === approvedAt && stored.attemptId === attemptId
          ? transitionProviderConnection(stored, update)
          : stored,
      );
    },
    removeSiteMcpConnection: (connectionId) => store.update(connectionId, () => undefined),
  } satisfies SiteMcpStore);
}

/** The server that fits a service. Two that fit equally well are never decided by their order. */
function match(
  candidates: readonly SiteMcpConnection[],
  service: string,
  { activeUrl }: DiscoveryOptions = {},
): SiteMcpConnection | null {
  const identity = service.trim().toLowerCase();
  const called = candidates.filter((app) =>
    [app.label, siteNameIn(app)].some((name) => name.toLowerCase() === identity),
  );
  const named =
    called.length === 1
      ? called
      : candidates.filter(({ id, connectionId, aliases }) =>
          [id, connectionId, ...aliases].some((name) => name.toLowerCase() === identity),
        );
  const site = discoveryDomain(activeUrl);
  const found =
    named.length === 1
      ? named
      : (named.length > 0 ? named : candidates).filter(({ domain }) => domain === site);
  return found.length === 1 ? (found[0] ?? null) : null;
}

/** A new record for a site's server, not yet saved. */
export function siteMcpDescriptor(
  domain: string,
  { name, endpoint, transport, sourceUrl }: McpServerCandidate,
): SiteMcpConnection {
  const connectionId = siteMcpConnectionId(endpoint);
  return {
    id: `site_mcp_${connectionId}`,
    connectionId,
    domain,
    label: providerDisplayLabel({ label: name }),
    endpoint,
    transport: transport || 'streamable-http',
    websiteUrl: `https://${domain}`,
    source: 'user_connected_site',
    sourceUrl: sourceUrl ?? null,
    aliases: [name, domain, siteName(new URL(`https://${domain}`))].filter(Boolean),
    accessMode: 'read_write',
    readOnlyTools: [],
    approvalRequiredTools: [],
    publicNetworkOnly: true,
    persistSession: true,
    oauth: { externalAuthorization: true },
    state: 'connecting',
    lifecycleState: 'connecting',
    approvedAt: Date.now(),
  };
}
