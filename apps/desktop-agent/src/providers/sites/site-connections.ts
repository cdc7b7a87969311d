// What the user can do with a site's MCP servers: find, connect, watch, sign in again and disconnect.
import { randomUUID } from 'node:crypto';

import { isOneOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import { isProviderConnected, type SiteMcpConnection } from '#shared/providers/connection.ts';
import { labelWithoutAddress } from '#shared/providers/namesakes.ts';
import type { McpDiscovery, SiteMcpConnectionStatus, SiteMcpServer } from '#shared/providers/site-access.ts';
import { discoveryDomain } from '#shared/web/discovery-domain.ts';
import { canonicalSiteHost } from '#shared/web/site-key.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';
import { siteMcpConnectionId } from '../directory.ts';
import { entryOf } from '../keyed-store.ts';
import type { SiteMcpConnections } from '../types.ts';
import { type AttemptOptions, createAttempts, failed, inactive, statusOf } from './attempts.ts';
import type { DomainMcpDiscovery } from './domain-discovery.ts';
import { isNameOfAnother, nameWithDomain } from './server-names.ts';
import { siteMcpDescriptor } from './site-store.ts';

/** The code of a refusal whose message tells the user what to do instead. */
export const CONNECTION_REFUSED = 'CONNECTION_REFUSED';

/** For how long a verified tool list is taken as it is. */
const FRESH_MS = 60_000;

const NOTHING_THERE = ['no_server', 'network'] as const;

const TRANSPORTS = ['streamable-http', 'sse'] as const;

type Status = SiteMcpConnectionStatus;
type DirectDetails = [origin?: string | null, transport?: string, name?: string];

export function createSiteMcpConnections(
  options: AttemptOptions & {
    readonly discovery: DomainMcpDiscovery;
    readonly hasGrant: (connection: SiteMcpConnection) => Promise<boolean>;
  },
): SiteMcpConnections {
  const { store, client, directory, discovery, hasGrant, now = Date.now } = options;
  const attempts = createAttempts(options);
  const running = new Map<string, { readonly name: string; readonly result: Promise<Status> }>();

  /**
   * Does something with a server, one operation at a time. The same one again, or a look at the status,
   * shares the one under way.
   */
  async function exclusive(
    serverId: string,
    name: string,
    operation: () => Promise<Status>,
  ): Promise<Status> {
    for (let ahead = running.get(serverId); ahead; ahead = running.get(serverId)) {
      if (ahead.name === name || name === 'status') return ahead.result;
      await ahead.result.catch(() => {});
    }
    const result = operation().finally(() => running.delete(serverId));
    running.set(serverId, { name, result });
    return result;
  }

  /**
   * Runs an operation on a server that is stored for the site. The record is read again when the operation's
   * turn has come.
   */
  async function onKnown(
    origin: string,
    serverId: string,
    name: string,
    operation: (record: SiteMcpConnection) => Promise<Status>,
  ): Promise<Status> {
    await known(origin, serverId);
    return exclusive(serverId, name, async () => operation(await known(origin, serverId)));
  }

  async function known(origin: string, serverId: string): Promise<SiteMcpConnection> {
    const record = await stored(serverId);
    if (!record || !isOnSite(record, origin))
      throw new Error('Select a connection discovered for this site.');
    return record;
  }

  async function stored(serverId: string): Promise<SiteMcpConnection | undefined> {
    return entryOf(await store.siteMcpConnections(), serverId);
  }

  /** The domain of a connection. A reviewed endpoint is a site of its own: its host may have no registered domain. */
  function connectionDomain(origin: string): string | null {
    return directory.bundledProviderConnectionForEndpoint(origin)
      ? new URL(origin).hostname
      : discoveryDomain(origin);
  }

  function isOnSite({ domain }: { readonly domain?: string }, origin: string): boolean {
    return domain === connectionDomain(origin) || domain === canonicalSiteHost(origin);
  }

  /** Connects a server. One that the user approved before is connected again, whatever discovery says today. */
  async function start(origin: string, serverId: string): Promise<Status> {
    const earlier = await stored(serverId);
    if (earlier && isOnSite(earlier, origin)) return approve(earlier, earlier);
    const found = await discovery.discover(origin);
    const server = found.servers.find(({ endpoint }) => siteMcpConnectionId(endpoint) === serverId);
    if (!server || !found.domain || found.status !== 'available' || !isOnSite(found, origin)) {
      throw new Error('This server is no longer available for this site.');
    }
    return approve(siteMcpDescriptor(found.domain, server), undefined);
  }

  /** Connects a server by its address. Where that leads elsewhere on its site, the server there is meant. */
  async function connectDirect(address: string, ...details: DirectDetails): Promise<Status> {
    const status = await connectAddress(address, ...details);
    return status.movedTo ? connectAddress(status.movedTo, ...details) : status;
  }

  /**
   * The address under which an app is connected already. Many servers answer with and without a slash at the
   * end: typed in the other way, it is the same app.
   */
  async function asConnected(endpoint: string): Promise<string> {
    const connected = Object.values(await store.siteMcpConnections()).filter(isProviderConnected);
    const endpoints = connected.map((record) => record.endpoint);
    const alike = (one: string) => one.replace(/\/$/, '') === endpoint.replace(/\/$/, '');
    return endpoints.includes(endpoint) ? endpoint : (endpoints.find(alike) ?? endpoint);
  }

  async function connectAddress(
    address: string,
    ...[origin, transport, name = '']: DirectDetails
  ): Promise<Status> {
    const { href: endpoint, hostname, port } = new URL(await asConnected(readEndpoint(address).href));
    const endpointDomain = connectionDomain(endpoint);
    if (!endpointDomain)
      throw refusedAddress(
        'Enter a public HTTPS MCP server URL. The server needs a public name: an IP address or a name of your own network can’t be connected.',
      );
    // Nothing is ever sent to another port of a server that nobody has reviewed.
    if (port && !directory.bundledProviderConnectionForEndpoint(endpoint))
      throw refusedAddress('Enter a public HTTPS MCP server URL without a port.');
    const website = origin ? readWebsite(origin) : null;
    const domain = website ? discoveryDomain(website) : endpointDomain;
    if (!domain) throw refusedAddress('Choose a public website for this connection.');
    const descriptor = siteMcpDescriptor(domain, { name: hostname, endpoint, sourceUrl: endpoint });

    return exclusive(descriptor.connectionId, `start ${domain}`, async () => {
      const { connectionId, label } = descriptor;
      const { [connectionId]: before, ...others } = await store.siteMcpConnections();
      const earlier = before?.domain === domain ? before : undefined;
      const isFree = (called: string) =>
        Object.values(others).every(
          (other) => ![other.label, labelWithoutAddress(other.label)].includes(called),
        );
      const isTaken = !isFree(label);
      const isForeign = isNameOfAnother(name, Object.values(others));
      const reviewed = directory.bundledProviderConnectionForEndpoint(endpoint);
      const record: SiteMcpConnection = {
        ...descriptor,
        ...earlier,
        // Earlier versions called every server by its address.
        ...(labelWithoutAddress(earlier?.label ?? hostname) === hostname && {
          label:
            [nameElsewhere(name, label, domain), label].find((called) => called && isFree(called)) ??
            hostname,
        }),
        ...(isOneOf(transport, TRANSPORTS) && { transport }),
        ...(reviewed && { ...reviewed, publicNetworkOnly: false, persistSession: true, remoteMcp: true }),
        ...(website && { websiteUrl: website }),
        domain,
        aliases: [
          ...new Set([
            ...[hostname, domain, ...(isTaken ? [] : [label]), ...(isForeign ? [] : [name])],
            ...(before?.aliases ?? []),
          ]),
        ].filter(Boolean),
        connectionId,
      };
      const status = await approve(record, earlier);
      // A mistyped address is no app.
      if (status.movedTo || (!before && isOneOf(status.failureReason, NOTHING_THERE)))
        await store.removeSiteMcpConnection(connectionId);
      return status;
    });
  }

  async function approve(record: SiteMcpConnection, earlier: SiteMcpConnection | undefined): Promise<Status> {
    if (earlier && hasSpoiltSession(earlier)) await client.resetProviderSession(earlier);
    return attempts.run(await store.saveSiteMcpConnection({ ...record, ...attempts.newApproval() }), true);
  }

  /** How a connection stands. Polls must stay cheap: the server is asked only where its answer can have changed. */
  async function checkStatus(record: SiteMcpConnection): Promise<Status> {
    const { state, verifiedAt } = record;
    const isFresh = state === 'connected' && now() - (verifiedAt ?? 0) < FRESH_MS;
    if (isFresh || isOneOf(state, ['available', 'disconnected', 'error'])) return statusOf(record);
    const lacksSignIn = record.authMode !== 'tool_login' && (state === 'needs_login' || signInRanOut(record));
    // The user may have signed in from a task, or while nobody was polling.
    if (!lacksSignIn || (await hasGrant(record))) return attempts.run(record, false);
    return statusOf(await attempts.save(record, inactive('needs_login')));
  }

  /** Whether the time for a sign-in is over. A device code has an expiry of its own. */
  function signInRanOut(record: SiteMcpConnection): boolean {
    return (
      record.state === 'awaiting_login' &&
      record.oauth?.grantType !== 'device_code' &&
      attempts.isPastSignInWindow(record)
    );
  }

  /** Notes that the page of a sign-in has failed. That proves nothing: the server says whether there is access. */
  async function noteFailedPage(
    record: SiteMcpConnection,
    attemptId: string | null | undefined,
  ): Promise<Status> {
    if (!attemptId || attemptId !== record.attemptId || record.state !== 'awaiting_login')
      return statusOf(record);
    const status = await attempts.run(record, false);
    if (status.state === 'connected') return status;
    attempts.forgetLoginLink(record);
    return statusOf(
      await attempts.save((await stored(record.connectionId)) ?? record, failed('authorization_failed')),
    );
  }

  async function continueSignIn(record: SiteMcpConnection): Promise<Status> {
    if (record.state === 'needs_login' || signInRanOut(record)) return attempts.restart(record);
    const authorizationUrl = record.state === 'awaiting_login' && attempts.loginLink(record);
    if (!authorizationUrl) return attempts.run(record, true);
    const status = await attempts.run(record, false);
    return status.state === 'awaiting_login' ? { ...status, authorizationUrl } : status;
  }

  /** Disconnects a server. The endpoint stays remembered, so that it can be connected again without discovery. */
  async function disconnect(record: SiteMcpConnection): Promise<Status> {
    const outcome = await client.disconnectProviderConnection(record);
    if (!outcome.ok) throw codedError(CONNECTION_REFUSED, outcome.message);
    attempts.forgetLoginLink(record);
    return statusOf(
      await attempts.save(record, { ...inactive('available'), approvedAt: null, attemptId: randomUUID() }),
    );
  }

  async function discover(origin: string, { refresh = false } = {}): Promise<McpDiscovery<SiteMcpServer>> {
    const records = Object.values(await store.siteMcpConnections());
    const found = await discovery.discover(origin, { refresh }).catch((error): McpDiscovery => {
      const domain = connectionDomain(origin);
      if (!domain || !records.some((record) => record.domain === domain)) throw error;
      return { domain, status: 'unavailable', servers: [] };
    });
    const own = records.filter(({ domain }) => domain === found.domain);
    const offered = found.servers.map((server): SiteMcpServer => {
      const serverId = siteMcpConnectionId(server.endpoint);
      const record = own.find(({ connectionId }) => connectionId === serverId);
      return {
        ...server,
        serverId,
        connection: record ? statusOf(record) : { serverId, state: 'available' },
      };
    });
    const added = own.filter(
      ({ connectionId }) => !offered.some(({ serverId }) => serverId === connectionId),
    );
    const servers = [...offered, ...added.map(serverOfRecord)];
    return { ...found, servers, status: servers.length > 0 ? 'available' : found.status };
  }

  return Object.freeze({
    async list({ includeInactive = false } = {}) {
      const records = Object.values(await store.siteMcpConnections());
      const shown = records.filter(
        (record) => isProviderConnected(record) || (includeInactive && typeof record.approvedAt === 'number'),
      );
      return { connections: shown.map((record) => ({ ...statusOf(record), domain: record.domain })) };
    },
    discover,
    async search(query) {
      const found = await discovery.search(query);
      return {
        ...found,
        servers: found.servers.map((server) => ({
          ...server,
          serverId: siteMcpConnectionId(server.endpoint),
        })),
      };
    },
    start: (origin, serverId) =>
      exclusive(serverId, `start ${connectionDomain(origin)}`, () => start(origin, serverId)),
    connectDirect,
    async status(origin, serverId) {
      const { authorizationUrl: _link, ...status } = await onKnown(origin, serverId, 'status', checkStatus);
      return status;
    },
    authorizationFailed: (origin, serverId, attemptId) =>
      onKnown(origin, serverId, 'authorization-failed', (record) => noteFailedPage(record, attemptId)),
    restartAuthorization: (origin, serverId) =>
      onKnown(origin, serverId, 'restart-authorization', attempts.restart),
    continueAuthorization: (origin, serverId) =>
      onKnown(origin, serverId, 'continue-authorization', continueSignIn),
    disconnect: (origin, serverId) => onKnown(origin, serverId, 'disconnect', disconnect),
  } satisfies SiteMcpConnections);
}

/**
 * Whether a new session may help. Not where the login lives in that, nor after a challenge page, which a new
 * one only provokes again.
 */
function hasSpoiltSession({ state, authMode, failureReason }: SiteMcpConnection): boolean {
  return (
    (state === 'error' || state === 'needs_login') &&
    authMode !== 'tool_login' &&
    failureReason !== 'provider_challenge'
  );
}

function serverOfRecord(record: SiteMcpConnection): SiteMcpServer {
  const { label: name, endpoint, transport, connectionId: serverId } = record;
  return {
    name,
    endpoint,
    transport,
    sourceUrl: record.sourceUrl ?? record.websiteUrl ?? null,
    serverId,
    connection: statusOf(record),
  };
}

/** The name of an app that runs on somebody else's domain, which says nothing to the user. */
function nameElsewhere(name: string, site: string, domain: string): string {
  return name.toLowerCase().includes(site.toLowerCase()) ? '' : nameWithDomain(name, domain);
}

const refusedAddress = (message: string) => codedError(CONNECTION_REFUSED, message);

function readEndpoint(address: string): URL {
  if (!URL.canParse(address.trim())) throw refusedAddress('Enter a valid HTTPS MCP server URL.');
  const url = parseSecureUrl(address.trim());
  if (!url || url.search || url.hash)
    throw refusedAddress('Enter a valid HTTPS MCP server URL without credentials or query parameters.');
  return url;
}

function readWebsite(origin: string): string {
  const url = parseSecureUrl(origin);
  if (!url || url.href !== `${url.origin}/`)
    throw refusedAddress('Choose a public HTTPS website origin for this connection.');
  return url.origin;
}
