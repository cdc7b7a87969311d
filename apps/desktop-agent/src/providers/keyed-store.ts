import { join } from 'node:path';

import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { isRecord } from '#shared/checks.ts';

type Entries<Entry> = Readonly<Record<string, Entry>>;
type Document<Entry> = { connections: Entries<Entry> };

/** A file of the profile that holds connection records by their id. */
export function openKeyedStore<Entry>(
  rootDir: string,
  fileName: string,
  {
    invalid,
    ...more
  }: Pick<VersionedStoreOptions<Document<Entry>>, 'holds' | 'migrate'> & { readonly invalid: string },
) {
  const file = join(rootDir, 'data', fileName);
  const options: VersionedStoreOptions<Document<Entry>> = {
    ...more,
    version: 1,
    keepsCopy: true,
    createDefault: () => ({ connections: {} }),
    validate({ connections }) {
      if (!isRecord(connections)) throw new Error(invalid);
    },
  };

  async function all(): Promise<Entries<Entry>> {
    return (await readVersionedStore(file, options)).connections;
  }

  /** Changes one record while nobody else writes. Undefined stands for none. */
  async function update<Next extends Entry | undefined>(
    id: string,
    change: (stored: Entry | undefined) => Next,
  ): Promise<Next> {
    const written = await updateVersionedStore(file, options, (document) => {
      const next = change(entryOf(document.connections, id));
      const connections: Record<string, Entry> = { ...document.connections, [id]: next as Entry };
      if (next === undefined) delete connections[id];
      return { connections };
    });
    return entryOf(written.connections, id) as Next;
  }

  return Object.freeze({ all, update, get: async (id: string) => entryOf(await all(), id) });
}

/** The record of an id. That may come from outside, so what every object inherits is none. */
export function entryOf<Entry>(entries: Entries<Entry>, id: string): Entry | undefined {
  return Object.hasOwn(entries, id) ? entries[id] : undefined;
}
