import { shellError } from '../engine/errors.ts';
import type { Internals } from '../internals.ts';
import type { PageScript, Partition, Partitions, Views } from '../types/index.ts';
import { createCookies } from './cookies.ts';
import { fetchAsPage } from './fetch.ts';
import { createTraffic, type Traffic } from './requests/traffic.ts';

export function createPartitions(internals: Internals, views: Views): Partitions {
  const partitions = new Map<string, Partition>();
  const traffic = createTraffic({ internals, signIn: async () => undefined });

  return Object.freeze({
    get(name: string) {
      const partition = partitions.get(name) ?? createPartition(internals, views, traffic, name);
      partitions.set(name, partition);
      return partition;
    },
  });
}

function createPartition(internals: Internals, views: Views, traffic: Traffic, name: string): Partition {
  const session = () => internals.sessions.inPartition(name);

  async function clearData({ origin = '*' }: { readonly origin?: string } = {}): Promise<void> {
    const page = await session();
    await page.send('Storage.clearDataForOrigin', { origin, storageTypes: 'all' });
    if (origin === '*') await page.send('Network.clearBrowserCache');
  }

  return Object.freeze({
    name,
    persistent: name.startsWith('persist:'),
    cookies: createCookies({ session, inUse: () => views.all.some((view) => view.partition === name) }),
    requests: traffic.hooks(name).requests,
    get permissions(): never {
      throw shellError('unsupported', 'Permissions cannot be answered yet.');
    },
    get downloads(): never {
      throw shellError('unsupported', 'Downloads cannot be followed yet.');
    },
    addScript: (script: PageScript) => internals.sessions.addPartitionScript(name, script),
    clearData,
    async clearCache() {
      await (await session()).send('Network.clearBrowserCache');
    },
    closeConnections: () =>
      Promise.reject(shellError('unsupported', 'The engine closes idle connections when it sees fit.')),
    fetch: (url: string, { signal }: { readonly signal?: AbortSignal } = {}) =>
      fetchAsPage(internals, name, url, signal),
    addToDictionary: () =>
      Promise.reject(shellError('unsupported', 'The engine has no dictionary that words can be added to.')),
  });
}
