// Runs apart from the page's own scripts.
import type { StorageCounts } from '#shared/privacy/contract.ts';

/**
 * Counts what the document's origin keeps, and null for what can't be read. A glance leaves out what the engine can't
 * look for without writing to the disk that the site was there.
 */
export async function countStorage(isGlance: boolean): Promise<StorageCounts> {
  async function count(read: () => number | Promise<number>): Promise<number | null> {
    try {
      const value = await read();
      return Number.isInteger(value) ? value : null;
    } catch {
      return null;
    }
  }

  const search = async (read: () => Promise<number>) => (isGlance ? null : count(read));
  const [localEntries, sessionEntries, indexedDb, cacheStorage, serviceWorkers] = await Promise.all([
    count(() => localStorage.length),
    count(() => sessionStorage.length),
    search(async () => (await indexedDB.databases()).length),
    search(async () => (await caches.keys()).length),
    search(async () => (await navigator.serviceWorker.getRegistrations()).length),
  ]);
  return {
    localStorage: localEntries,
    sessionStorage: sessionEntries,
    indexedDb,
    cacheStorage,
    serviceWorkers,
  };
}

/**
 * Empties the page's session storage, if it is of the origin that the person approved: a page that has taken its place
 * loses nothing.
 */
export function emptySessionStorage(approved: string): boolean {
  if (location.origin !== approved) return false;
  sessionStorage.clear();
  return true;
}
