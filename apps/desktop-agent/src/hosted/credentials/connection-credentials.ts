import { isRecord, type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { createKeyedLock } from '../../execution/keyed-lock.ts';
import type { CredentialAccess, SaveCredential } from './credential-access.ts';

const SERVICE = 'external_integrations';

/** The secrets of connections that the user adds: all in one record, by the connection's id. */
export function createConnectionCredentials(
  { getCredential }: CredentialAccess,
  saveCredential: SaveCredential,
) {
  const lock = createKeyedLock();

  async function readConnections(): Promise<JsonRecord> {
    return membersOf((await getCredential(SERVICE))?.connections);
  }

  /** One after another, or two connections saved at once would drop each other's secret. */
  async function updateConnections(id: string, change: (connections: JsonRecord, id: string) => JsonRecord) {
    const connectionId = id.trim();
    if (!connectionId) throw new Error('Connection identity is required.');
    const release = await lock.acquire();
    try {
      await saveCredential(SERVICE, { connections: change(await readConnections(), connectionId) });
    } finally {
      release();
    }
  }

  return {
    async getExternalIntegrationCredential(connectionId: string): Promise<JsonRecord | null> {
      const connections = await readConnections();
      const id = textOf(connectionId).trim();
      return Object.hasOwn(connections, id) ? membersOf(connections[id]) : null;
    },

    saveExternalIntegrationCredential(connectionId: string, value: JsonRecord): Promise<void> {
      return updateConnections(connectionId, (connections, id) => ({
        ...connections,
        [id]: isRecord(value) ? value : {},
      }));
    },

    deleteExternalIntegrationCredential(connectionId: string): Promise<void> {
      return updateConnections(connectionId, ({ ...connections }, id) => {
        delete connections[id];
        return connections;
      });
    },
  };
}
