import type { EngineSession } from '../engine/connection.ts';
import { shellError } from '../engine/errors.ts';
import { forgetUnreadCookies } from '../engine/unread-cookies.ts';
import type { Internals } from '../internals.ts';
import type { Dialogs, Messages, Partition, Partitions, Views } from '../types/index.ts';
import { createCookies } from './cookies.ts';
import { createDownloadDesk, type DownloadDesk } from './downloads/downloads.ts';
import { fetchAsPage } from './fetch.ts';
import { createPermissionDesk, type PermissionDesk } from './permissions/permissions.ts';
import { createTraffic, type Traffic } from './requests/traffic.ts';

export interface PartitionParts {
  readonly internals: Internals;
  readonly views: Views;
  readonly messages: Messages;
  readonly dialogs: Dialogs;
}

export function createPartitions(parts: PartitionParts): Partitions {
  const partitions = new Map<string, Partition>();
  const permissions = createPermissionDesk(parts);
  const downloads = createDownloadDesk(parts);
  const traffic = createTraffic({ internals: parts.internals, signIn: permissions.signIn });

  return Object.freeze({
    reserveServers: traffic.reserveServers,
    get engineAsksToClose() {
      return downloads.engineAsksToClose;
    },
    get(name: string) {
      const partition =
        partitions.get(name) ?? createPartition(parts, { traffic, permissions, downloads }, name);
      partitions.set(name, partition);
      return partition;
    },
  });
}

interface Desks {
  readonly traffic: Traffic;
  readonly permissions: PermissionDesk;
  readonly downloads: DownloadDesk;
}

function createPartition(
  { internals, views }: PartitionParts,
  { traffic, permissions, downloads }: Desks,
  name: string,
): Partition {
  const inPage = <Result>(work: (page: EngineSession) => Promise<Result>) =>
    internals.sessions.inPartition(name, work);

  async function clearData({ origin = '*' }: { readonly origin?: string } = {}): Promise<void> {
    await inPage((page) => page.send('Storage.clearDataForOrigin', { origin, storageTypes: 'all' }));
    if (origin !== '*') return;
    await clearCache();
    if (name.startsWith('persist:')) await forgetUnreadCookies(internals.options.folder);
  }

  async function clearCache(): Promise<void> {
    await inPage((page) => page.send('Network.clearBrowserCache'));
  }

  return Object.freeze({
    name,
    persistent: name.startsWith('persist:'),
    cookies: createCookies({ inPage, inUse: () => views.all.some((view) => view.partition === name) }),
    requests: traffic.hooks(name).requests,
    permissions: permissions.of(name),
    downloads: downloads.of(name),
    clearData,
    clearCache,
    closeConnections: () =>
      Promise.reject(shellError('unsupported', 'The engine closes idle connections when it sees fit.')),
    fetch: (url: string, { signal }: { readonly signal?: AbortSignal } = {}) =>
      fetchAsPage(internals, { partition: name, url, signal }),
    addToDictionary: () =>
      Promise.reject(shellError('unsupported', 'The engine has no dictionary that words can be added to.')),
  });
}
