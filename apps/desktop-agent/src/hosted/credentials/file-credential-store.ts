import {
  readVersionedStore,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { isRecord, type JsonRecord, withoutAbsent } from '#shared/checks.ts';
import type { CredentialService } from '#shared/processes/credentials.ts';
import { credentialItems } from './credential-items.ts';
import { type CredentialStore, warnOfFailedRead } from './credential-store.ts';

const STORE: VersionedStoreOptions<{ items: JsonRecord }> = {
  version: 1,
  holds: 'credentials',
  createDefault: () => ({ items: {} }),
  migrate: (document, storedVersion) => (storedVersion ? document : { items: credentialItems(document) }),
  validate({ items }) {
    if (!isRecord(items)) throw new Error('Credential store must contain an items object.');
  },
};

/** Secrets in files, for a runtime that works alone, without a host that could reach the system's protected storage. */
export function createFileCredentialStore(fileOf: (service: CredentialService) => string): CredentialStore {
  const read = async (service: CredentialService) =>
    (await readVersionedStore(fileOf(service), STORE)).items[service] ?? null;

  const write = async (service: CredentialService, value?: unknown) => {
    await updateVersionedStore(fileOf(service), STORE, ({ items }) => ({
      items: withoutAbsent({ ...items, [service]: value }),
    }));
  };

  return Object.freeze({
    async get(service) {
      try {
        return await read(service);
      } catch (error) {
        warnOfFailedRead(service, error);
        return null;
      }
    },
    has: async (service) => Boolean(await read(service)),
    set: write,
    delete: (service) => write(service),
    isUnreadable: () => false,
    setup: Object.freeze({
      status: async () => ({ enabled: true }),
      enable: async () => ({ enabled: true }),
      async verify() {
        await read('orvan_broker');
      },
    }),
  } satisfies CredentialStore);
}
