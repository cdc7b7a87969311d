import type { ConnectedApp } from '#shared/ai/facts/told.ts';
import { errorMessage } from '#shared/coded-error.ts';

/** What is known of connections to providers' tool servers. */
export interface ProviderConnections {
  discoverProviderConnection(service: string): Promise<ConnectedApp | null>;
  getProviderConnectionStatus(connection: ConnectedApp): Promise<{ readonly connected: boolean }>;
}

export interface McpConnection extends ConnectedApp {
  readonly connected: boolean;
  /** Why nobody could say whether it is connected. */
  readonly connectionStatusError: string | null;
}

/** Two names of one provider. */
const JIRA = ['jira', 'atlassian'];

export async function getMcpConnection(
  { discoverProviderConnection, getProviderConnectionStatus }: ProviderConnections,
  provider: string,
): Promise<McpConnection | null> {
  const id = provider
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_]+/g, '_');
  const names = JIRA.includes(id) ? JIRA : [id];
  const found = await Promise.all(names.map((name) => discoverProviderConnection(name).catch(() => null)));
  const connection = found.find((candidate) => candidate !== null);
  if (!connection) return null;
  try {
    const { connected } = await getProviderConnectionStatus(connection);
    return { ...connection, connected, connectionStatusError: null };
  } catch (error) {
    return { ...connection, connected: false, connectionStatusError: errorMessage(error) };
  }
}
