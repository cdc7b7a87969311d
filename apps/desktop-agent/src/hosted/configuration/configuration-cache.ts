import { join } from 'node:path';

import { readVersionedStore, updateVersionedStore } from '#common/storage/versioned-store.ts';
import { type RemoteConfigBundle, validateRemoteBundle } from './remote-bundle.ts';

/** The last configuration that was accepted, with the times as ISO texts. */
export interface CachedConfiguration {
  /** To whom the service gave it. */
  readonly binding: string | null;
  readonly etag: string | null;
  readonly fetchedAt: string | null;
  /** From then on it is to be asked for again. */
  readonly expiresAt: string | null;
  /** Until then it may serve a runtime that starts without a newer one. */
  readonly staleUntil: string | null;
  readonly bundle: RemoteConfigBundle | null;
}

export interface ConfigurationCache {
  /** What is cached for this binding. Nothing is for anyone but those to whom it was given. */
  read(binding: string | null): Promise<CachedConfiguration>;
  write(record: CachedConfiguration): Promise<void>;
  clear(binding: string): Promise<void>;
}

export const NOTHING_CACHED: CachedConfiguration = Object.freeze({
  binding: null,
  etag: null,
  fetchedAt: null,
  expiresAt: null,
  staleUntil: null,
  bundle: null,
});

const STORE = {
  version: 4,
  holds: null,
  createDefault: () => NOTHING_CACHED,
  /** Drops a file of an older format. Those are not worth carrying over: the service has it all. */
  migrate: (stored: object, version: number) => (version < 4 ? NOTHING_CACHED : stored),
  validate({ bundle }: CachedConfiguration) {
    if (bundle) validateRemoteBundle(bundle);
  },
};

export function createConfigurationCache(baseRootDir: string): ConfigurationCache {
  const file = join(baseRootDir, 'data', 'remote-desktop-config.local.json');

  return Object.freeze({
    async read(binding) {
      if (!binding) return NOTHING_CACHED;
      // A cache that cannot be read must not keep the service's answer from being used.
      const record = await readVersionedStore(file, STORE).catch(() => NOTHING_CACHED);
      return record.binding === binding ? record : NOTHING_CACHED;
    },
    async write(record) {
      await updateVersionedStore(file, STORE, () => record);
    },
    async clear(binding) {
      await updateVersionedStore(file, STORE, (record) =>
        record.binding === binding ? NOTHING_CACHED : record,
      );
    },
  } satisfies ConfigurationCache);
}
