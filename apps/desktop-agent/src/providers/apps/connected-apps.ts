// The one list of every grant of access that the user has given. It keeps none itself: each operation asks the
// owners afresh, and a grant is removed by its owner.
import { type JsonRecord, membersOf, textOf, type UnreadMembers, withoutAbsent } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type { ConnectedAppRecord, Reconnect } from '#shared/providers/connected-apps.ts';
import type { ProviderConnection, SiteMcpConnection } from '#shared/providers/connection.ts';
import type { GenericApiConnection, SiteMcpConnectionStatus } from '#shared/providers/site-access.ts';
import { parseSecureUrl } from '#shared/web/web-url.ts';
import type { Credentials } from '../../hosted/credentials/credentials.ts';
import type { JiraCredential } from '../../hosted/credentials/jira-credential.ts';
import { siteMcpConnectionId } from '../directory.ts';
import type { GoogleProviderAccess, ProviderCatalog, WordpressBlog, WordpressBlogs } from '../neighbours.ts';
import { CONNECTION_REFUSED } from '../sites/site-connections.ts';
import type { KnownConnection, Providers } from '../types.ts';
import { createDisconnectedApps, historyRecord } from './disconnected-apps.ts';

const REFUSED_BY_GOOGLE = {
  status: 'disconnected',
  connectionState: 'needs_login',
  problem: 'Reconnect Google to restore access.',
} as const;

interface Entry {
  readonly record: ConnectedAppRecord;
  /** Removes the access. What is only remembered has none. */
  readonly remove?: () => Promise<SiteMcpConnectionStatus | undefined>;
}

export interface ConnectedAppsOptions
  extends Pick<Providers, 'directory' | 'client' | 'siteStore' | 'sites' | 'apis'> {
  readonly rootDir: string;
  readonly credentials: Pick<
    Credentials,
    | 'listExternalIntegrationCredentials'
    | 'getGoogleWorkspaceOAuthCredential'
    | 'getCredential'
    | 'deleteCredential'
  >;
  readonly catalog: () => ProviderCatalog;
  readonly google: () => GoogleProviderAccess;
  readonly blogs: () => WordpressBlogs;
  /** Brings hosted access, and with it the reviewed providers. */
  readonly prepareProviderAccess: () => Promise<unknown>;
}

export type ConnectedApps = ReturnType<typeof createConnectedApps>;

export function createConnectedApps(options: ConnectedAppsOptions) {
  const { directory, client, siteStore, sites, apis, credentials, catalog, google, blogs } = options;
  const history = createDisconnectedApps(options.rootDir);

  /**
   * All access that exists, from every source. When one fails, so does the whole: a partial list would hide some of it.
   */
  async function gather(): Promise<Entry[]> {
    const [siteRecords, downloaded, secrets, savedApis, savedBlogs, workspace, googleStatus, jira, past] =
      await Promise.all([
        siteStore.siteMcpConnections(),
        catalog().listDownloadedProviderConnections(),
        credentials.listExternalIntegrationCredentials(),
        apis.listGenericApiConnections(),
        blogs().listWordpressConnections(),
        credentials.getGoogleWorkspaceOAuthCredential(),
        google().googleCalendarApiStatus(),
        credentials.getCredential('jira'),
        history.disconnectedApps(),
      ]);
    const approved = Object.values(siteRecords).filter(
      ({ approvedAt, state }) => approvedAt || state === 'available' || state === 'disconnected',
    );
    const isSite = (id: string) => approved.some(({ connectionId }) => connectionId === id);
    const providers = [...directory.bundledProviderConnections(), ...downloaded];
    const granted = [
      ...new Set([...providers.map(({ connectionId }) => connectionId), ...Object.keys(secrets)]),
    ].filter((id) => !isSite(id) && membersOf(secrets[id]).tokens);

    const live = [
      ...approved.map(siteEntry),
      ...granted.map((id) =>
        providerEntry(
          id,
          membersOf(secrets[id]),
          providers.find(({ connectionId }) => connectionId === id),
        ),
      ),
      ...savedApis.map(apiEntry),
      ...savedBlogs.map(blogEntry),
      ...(workspace?.accessToken || workspace?.refreshToken ? [workspaceEntry(workspace, googleStatus)] : []),
      ...(jira ? [jiraEntry(jira)] : []),
    ];
    const isLive = ({ id, type, connectionId }: ConnectedAppRecord) =>
      live.some(({ record }) => record.id === id) || (type === 'provider' && isSite(connectionId));
    return [...live, ...past.filter((record) => !isLive(record)).map((record) => ({ record }))];
  }

  function siteEntry(site: SiteMcpConnection): Entry {
    const { connectionId, state, oauth } = site;
    const origin = `https://${site.domain}`;
    return {
      record: liveRecord('mcp', connectionId, {
        name: site.label,
        origin,
        appId: site.id,
        status: state === 'connected' ? 'connected' : 'disconnected',
        connectionState: state,
        ...(state === 'error' && site.error && { problem: site.error }),
        preferredReconnect: connectionId === siteMcpConnectionId(site.endpoint),
        requiresProviderConfiguration: Boolean(
          site.source === 'downloaded_orvan_reviewed' ||
            site.remoteMcp ||
            oauth?.configured ||
            oauth?.grantType,
        ),
        reconnect: { kind: 'mcp', origin, serverId: connectionId },
      }),
      remove: () => sites.disconnect(origin, connectionId),
    };
  }

  /**
   * An app as the page lists it. Without the provider, the stored record says enough to show the access and
   * remove it.
   */
  function providerEntry(
    connectionId: string,
    stored: JsonRecord,
    provider: ProviderConnection | undefined,
  ): Entry {
    const name = provider?.label ?? (textOf(stored.provider) || 'App connection');
    const endpoint = parseSecureUrl(provider?.endpoint ?? stored.endpoint);
    const reconnect: Reconnect = endpoint
      ? {
          kind: 'mcp',
          origin: provider?.websiteUrl ?? endpoint.origin,
          endpoint: endpoint.href,
          serverId: connectionId,
        }
      : { kind: 'setup', target: 'tools' };
    return {
      record: liveRecord('provider', connectionId, {
        name,
        accountLabel:
          textOf(stored.accountLabel || stored.email) || (provider || stored.provider ? null : connectionId),
        origin: provider?.websiteUrl,
        appId: provider?.id ?? (textOf(stored.providerId) || undefined),
        requiresProviderConfiguration: true,
        reconnect,
      }),
      remove: () => disconnectProvider(provider ?? { connectionId, label: name }),
    };
  }

  async function disconnectProvider(connection: KnownConnection): Promise<undefined> {
    const outcome = await client.disconnectProviderConnection(connection);
    if (!outcome.ok) throw codedError(CONNECTION_REFUSED, outcome.message);
  }

  function apiEntry({
    id,
    label,
    baseUrl,
    pathPrefixes,
    websiteOrigin: origin = baseUrl,
  }: GenericApiConnection): Entry {
    return {
      record: liveRecord('api', id, {
        name: label,
        origin,
        reconnect: { kind: 'api', id, origin, label, baseUrl, pathPrefixes },
      }),
      remove: async () => void (await apis.deleteGenericApiConnection(id)),
    };
  }

  function blogEntry({ id, label, hosting, siteUrl = null, siteId = null }: WordpressBlog): Entry {
    return {
      record: liveRecord('wordpress', id, {
        name: 'WordPress',
        accountLabel: label,
        origin: siteUrl,
        appId: 'wordpress',
        reconnect: { kind: 'setup', target: 'wordpress', hosting, label, siteUrl, siteId },
      }),
      remove: async () => void (await blogs().deleteWordpressConnection(id)),
    };
  }

  /** The Google account as the page lists it. A grant that Google refuses is still there to be removed. */
  function workspaceEntry(
    { email }: JsonRecord,
    { configured, connected }: Awaited<ReturnType<GoogleProviderAccess['googleCalendarApiStatus']>>,
  ): Entry {
    return {
      record: liveRecord('workspace', 'google_workspace', {
        name: 'Google Workspace',
        accountLabel: textOf(email) || null,
        origin: 'https://workspace.google.com',
        appId: 'google_workspace',
        ...(configured && !connected && REFUSED_BY_GOOGLE),
        reconnect: { kind: 'setup', target: 'workspace' },
      }),
      async remove() {
        if (!(await google().disconnectGoogleWorkspaceConnection()).ok) throw new Error('Disconnect failed');
      },
    };
  }

  function jiraEntry({ email, siteUrl }: UnreadMembers<JiraCredential>): Entry {
    return {
      record: liveRecord('credential', 'jira', {
        name: 'Jira',
        accountLabel: textOf(email) || null,
        origin: textOf(siteUrl) || null,
        appId: 'jira',
        reconnect: { kind: 'setup', target: 'jira' },
      }),
      remove: async () => void (await credentials.deleteCredential('jira')),
    };
  }

  const find = async (id: string) => (await gather()).find(({ record }) => record.id === id);

  return Object.freeze({
    list: async () => ({ ok: true, connections: (await gather()).map(({ record }) => record) }) as const,

    /** Removes an app's access. The history says so only once its owner has. */
    async disconnect(id: string) {
      const entry = await find(id);
      if (!entry?.remove) throw new Error('Connection not found');
      const connection = historyRecord(entry.record);
      const mcp = await entry.remove();
      // The access is gone, whether or not that can be noted.
      await history.rememberDisconnectedApp(connection).catch(() => {});
      return { ok: true, connection, ...(mcp && { mcp }) } as const;
    },

    /** Takes it off the list, too. */
    async forget(id: string) {
      const entry = await find(id);
      if (!entry) throw new Error('Connection not found');
      await entry.remove?.();
      const { type, connectionId } = entry.record;
      if (type === 'mcp') await siteStore.removeSiteMcpConnection(connectionId);
      await history.forgetDisconnectedApp(id);
      return { ok: true, connection: historyRecord(entry.record) } as const;
    },

    async prepareReconnect(id: string) {
      const saved = await find(id);
      if (!saved) throw new Error('Choose a saved app connection.');
      if (!saved.record.requiresProviderConfiguration) return { ok: true, connection: saved.record } as const;
      await options.prepareProviderAccess();
      const refreshed = await find(id);
      if (!refreshed) throw new Error('Refresh your saved connections and try again.');
      return { ok: true, connection: refreshed.record } as const;
    },

    async reconnected(id: string, replacementId: string) {
      const records = (await gather()).map(({ record }) => record);
      const [saved, replacement] = [id, replacementId].map((wanted) =>
        records.find((record) => record.id === wanted),
      );
      if (
        saved?.status !== 'disconnected' ||
        replacement?.status !== 'connected' ||
        saved.type !== replacement.type
      ) {
        throw new Error('Choose a successfully reconnected account.');
      }
      await history.forgetDisconnectedApp(id);
      return { ok: true } as const;
    },
  });
}

function liveRecord(
  type: ConnectedAppRecord['type'],
  connectionId: string,
  fields: Partial<ConnectedAppRecord> & Pick<ConnectedAppRecord, 'name' | 'reconnect'>,
): ConnectedAppRecord {
  const id = `${type}:${connectionId}`;
  return {
    id,
    type,
    connectionId,
    appId: id,
    accountLabel: null,
    origin: null,
    status: 'connected',
    connectionState: 'connected',
    ...withoutAbsent(fields),
  };
}
