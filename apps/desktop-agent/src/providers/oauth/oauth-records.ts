import type {
  OAuthDiscoveryState,
  StoredOAuthClientInformation,
  StoredOAuthTokens,
} from '@modelcontextprotocol/client';

import { isOneOf, membersOf, withoutAbsent } from '#shared/checks.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import { normalizeBigQueryDatasetId, normalizeGoogleCloudProjectId } from '#shared/providers/google-cloud.ts';
import type { ProviderPreferences } from '#shared/providers/tools.ts';
import type { ConnectionCredentials } from '../../hosted/credentials/connection-credentials.ts';

/** All OAuth state of one connection: its entry among the credentials. */
export type ProviderOAuthRecord = {
  /** The two times, in milliseconds since the epoch, are those of GitHub's device grants. */
  readonly tokens?: StoredOAuthTokens & {
    readonly expires_at?: number;
    readonly refresh_expires_at?: number;
  };
  /** Only a disconnect removes it: it tells a reconnect from a first connection. */
  readonly authorizationEstablishedAt?: string;
  /** Of a sign-in from which nobody has come back. */
  readonly state?: string;
  readonly codeVerifier?: string;
  readonly clientInformation?: StoredOAuthClientInformation;
  /** The callback that the client was registered with. */
  readonly clientInformationRedirectUrl?: string;
  readonly discoveryState?: OAuthDiscoveryState;
  readonly mcpSession?: SavedMcpSession | null;
  readonly preferences?: ProviderPreferences;
  /** With label and endpoint, the access can be shown and removed even when the policy no longer lists its provider. */
  readonly provider?: string;
  readonly endpoint?: string;
  readonly updatedAt?: string;
};

export interface SavedMcpSession {
  readonly id: string;
  readonly initialization: {
    readonly protocolVersion?: string;
    readonly capabilities?: unknown;
    readonly serverInfo?: { readonly name: string; readonly version: string };
    readonly instructions?: string;
  };
}

type Keyed = Pick<ProviderConnection, 'connectionId'>;
type Field = keyof ProviderOAuthRecord;

export type OAuthRecords = ReturnType<typeof createOAuthRecords>;

/**
 * Keeps the records of sign-ins. Each writer changes only its own fields, on the record as it is at that
 * moment.
 */
export function createOAuthRecords(
  credentials: Pick<
    ConnectionCredentials,
    'getExternalIntegrationCredential' | 'updateExternalIntegrationCredential'
  >,
) {
  async function read({ connectionId }: Keyed): Promise<ProviderOAuthRecord> {
    return (await credentials.getExternalIntegrationCredential(connectionId)) ?? {};
  }

  /** A field that is given as undefined is removed. */
  function update(
    { connectionId, label, endpoint }: ProviderConnection,
    fields: ProviderOAuthRecord | ((record: ProviderOAuthRecord) => ProviderOAuthRecord),
  ): Promise<void> {
    return credentials.updateExternalIntegrationCredential(connectionId, (record) =>
      withoutAbsent({
        ...record,
        ...(typeof fields === 'function' ? fields(record ?? {}) : fields),
        provider: label,
        endpoint,
        updatedAt: new Date().toISOString(),
      }),
    );
  }

  /** Writes nothing where there is nothing to forget, so it never brings a removed record back. */
  function forget({ connectionId }: Keyed, fields: readonly Field[]): Promise<void> {
    return credentials.updateExternalIntegrationCredential(connectionId, (record) => {
      if (!record || !fields.some((field) => record[field])) return record;
      return Object.fromEntries(Object.entries(record).filter(([field]) => !isOneOf(field, fields)));
    });
  }

  return Object.freeze({
    read,
    update,
    forget,
    /** Forgets a grant. The client's registration stays. */
    clearAuthorization: (connection: Keyed) => forget(connection, ['tokens', 'codeVerifier', 'mcpSession']),
    clearExpiredAccess: (connection: Keyed) => forget(connection, ['tokens', 'mcpSession']),
    remove: ({ connectionId }: Keyed) =>
      credentials.updateExternalIntegrationCredential(connectionId, () => null),
  });
}

export function sanitizePreferences(preferences: unknown): ProviderPreferences {
  const given = membersOf(preferences);
  const projectId = normalizeGoogleCloudProjectId(given.projectId);
  const datasetId = normalizeBigQueryDatasetId(given.datasetId);
  return { ...(projectId && { projectId }), ...(datasetId && { datasetId }) };
}
