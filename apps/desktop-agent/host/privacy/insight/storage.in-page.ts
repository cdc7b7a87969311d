// Runs apart from the page's own scripts.
import type { StorageCounts } from '#shared/privacy/contract.ts';

/** Counts what the document's origin keeps, and null for what can't be read. */
export async function countStorage(): Promise<StorageCounts> {
  async function count(read: () => number | Promise<number>): Promise<number | null> {
    try {
      const value = await read();
      return Number.isInteger(value) ? value : null;
    } catch {
      return null;
    }
  }

  const [localEntries, sessionEntries, indexedDb, cacheStorage, serviceWorkers] = await Promise.all([
    count(() => localStorage.length),
    count(() => sessionStorage.length),
    count(async () => (await indexedDB.databases()).length),
    count(async () => (await caches.keys()).length),
    count(async () => (await navigator.serviceWorker.getRegistrations()).length),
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
