import type { JsonRecord } from '#shared/checks.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import { createConnectionCredentials } from '../../hosted/credentials/connection-credentials.ts';
import { createProviderToolClient, type ToolClientOptions } from '../client/tool-client.ts';
import { siteMcpConnectionId } from '../directory.ts';
import type { GoogleProviderAccess } from '../neighbours.ts';
import { createOAuthRecords } from '../oauth/oauth-records.ts';

export const REDIRECT_URL = 'http://127.0.0.1:4787/api/connections/provider/callback';

/** The tool client by itself, with its secrets in memory. It serves no site connections. */
export function createClientInMemory(
  options: Partial<ToolClientOptions> & Pick<ToolClientOptions, 'onStop'>,
) {
  let stored: { readonly connections: JsonRecord } | null = null;
  const credentials = createConnectionCredentials(
    { getCredential: async () => structuredClone(stored) },
    async (_service, value) => {
      await new Promise(setImmediate);
      stored = structuredClone(value);
    },
  );
  const records = options.records ?? createOAuthRecords(credentials);
  const client = createProviderToolClient({
    siteStore: {
      siteMcpConnections: async () => ({}),
      updateExistingSiteMcpConnection: async () => {},
      removeSiteMcpConnection: async () => {},
    },
    configuredProviderOAuthClient: () => null,
    discoverMcpOAuthRelay: async () => null,
    google: () => noGoogleProviderAccess,
    keepPicture: async () => null,
    onGrantRefused: () => {},
    ...options,
    records,
  });
  /** What the runtime does with the address that a browser was sent back to. */
  const finish = ({ searchParams: query }: URL) =>
    client.finishProviderAuthorization({
      state: query.get('state'),
      code: query.get('code'),
      issuer: query.get('iss'),
    });
  return { ...client, records, finish };
}

export function connectionTo(endpoint: string, more: Partial<ProviderConnection> = {}): ProviderConnection {
  const connectionId = siteMcpConnectionId(endpoint);
  return {
    id: 'notes',
    connectionId,
    label: 'Notes',
    endpoint,
    source: 'downloaded_orvan_reviewed',
    readOnlyTools: [],
    ...more,
  };
}

const googleUnavailable = async () => ({ unavailable: true, reason: 'google_workspace_apis_disabled' });

export const noGoogleProviderAccess: GoogleProviderAccess = Object.freeze({
  isGoogleWorkspaceMcpConnection: () => false,
  prepareGoogleWorkspaceMcpAuthorization: async () => null,
  listGoogleWorkspaceMcpTools: googleUnavailable,
  callGoogleWorkspaceMcpTool: googleUnavailable,
  listGoogleDriveTools: googleUnavailable,
  callGoogleDriveTool: googleUnavailable,
  googleCalendarApiStatus: async () => ({ configured: false, connected: false }),
  disconnectGoogleWorkspaceConnection: async () => ({ ok: false }),
});
