import { isRecord, type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import { createKeyedLock } from '../../execution/keyed-lock.ts';

const SERVICE = 'external_integrations';

interface Stored {
  readonly connections: JsonRecord;
}

export type ConnectionCredentials = ReturnType<typeof createConnectionCredentials>;

/** The secrets of connections that the user adds: all in one record, by the connection's id. */
export function createConnectionCredentials(
  {
    getCredential,
  }: {
    getCredential(service: typeof SERVICE): Promise<{ readonly [Name in keyof Stored]?: unknown } | null>;
  },
  saveCredential: (service: typeof SERVICE, value: Stored) => Promise<void>,
) {
  const lock = createKeyedLock();

  async function listExternalIntegrationCredentials(): Promise<JsonRecord> {
    return membersOf((await getCredential(SERVICE))?.connections);
  }

  /**
   * Reads, changes and writes one entry while nobody else writes, so that no writer drops the token that another
   * has just saved. Null stands for no entry; giving back what was read writes nothing.
   */
  async function updateExternalIntegrationCredential(
    connectionId: string,
    change: (entry: JsonRecord | null) => JsonRecord | null,
  ): Promise<void> {
    const id = connectionId.trim();
    if (!id) throw new Error('Connection identity is required.');
    const release = await lock.acquire();
    try {
      const stored = await listExternalIntegrationCredentials();
      const before = entryOf(stored, id);
      const after = change(before);
      if (after === before) return;
      const connections = { ...stored, [id]: after };
      if (!after) delete connections[id];
      await saveCredential(SERVICE, { connections });
    } finally {
      release();
    }
  }

  return {
    listExternalIntegrationCredentials,
    updateExternalIntegrationCredential,

    async getExternalIntegrationCredential(connectionId: string): Promise<JsonRecord | null> {
      return entryOf(await listExternalIntegrationCredentials(), textOf(connectionId).trim());
    },

    /** Replaces the whole entry: only for one that has a single writer. */
    saveExternalIntegrationCredential(connectionId: string, value: JsonRecord): Promise<void> {
      return updateExternalIntegrationCredential(connectionId, () => (isRecord(value) ? value : {}));
    },

    deleteExternalIntegrationCredential(connectionId: string): Promise<void> {
      return updateExternalIntegrationCredential(connectionId, () => null);
    },
  };
}

function entryOf(connections: JsonRecord, id: string): JsonRecord | null {
  return Object.hasOwn(connections, id) ? membersOf(connections[id]) : null;
}
