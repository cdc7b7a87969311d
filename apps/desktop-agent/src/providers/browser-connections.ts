import { transitionProviderConnection, withProviderConnectionState } from '#shared/providers/connection.ts';
import { openKeyedStore } from './keyed-store.ts';
import type { BrowserConnection, BrowserConnections } from './types.ts';

export function createBrowserConnections(rootDir: string): BrowserConnections {
  const store = openKeyedStore<BrowserConnection>(rootDir, 'browser-connections.local.json', {
    invalid: 'Browser connections must be an object.',
    holds: 'connections',
    // At first the file was the map of services itself.
    migrate: ({ version: _version, ...stored }) =>
      'connections' in stored ? stored : { connections: stored },
  });

  return Object.freeze({
    getBrowserConnection: async (service) =>
      withProviderConnectionState((await store.get(service)) ?? { connected: false }),
    setBrowserConnection: (service, connected, details) =>
      store.update(service, (stored) =>
        transitionProviderConnection(stored, {
          connected,
          state: connected ? 'connected' : 'disconnected',
          checkedAt: new Date().toISOString(),
          ...details,
        }),
      ),
  } satisfies BrowserConnections);
}
