import { isLocalProfileId } from '#common/local-profile.ts';
import {
  readVersionedStore,
  type Stored,
  updateVersionedStore,
  type VersionedStoreOptions,
} from '#common/storage/versioned-store.ts';
import { isPlainRecord } from '#shared/bridge/bounded-value.ts';
import {
  type CredentialService,
  GLOBAL_SECURE_CREDENTIAL_SERVICES,
  SECURE_CREDENTIAL_SERVICES,
} from '#shared/processes/credentials.ts';

/** Sealed secrets as base64, by storage key. */
export interface CredentialItems {
  readonly items: Readonly<Record<string, string>>;
}

/** The one file with the secrets of every profile. Only the host writes it, and only sealed. */
export interface CredentialFile {
  readSecureCredentials(): Promise<Stored<CredentialItems>>;
  updateSecureCredentials(update: (store: CredentialItems) => CredentialItems): Promise<unknown>;
}

const SECURE_CREDENTIAL_STORE: VersionedStoreOptions<CredentialItems> = {
  version: 1,
  holds: 'credentials',
  keepsCopy: true,
  createDefault: () => ({ items: {} }),
  migrate: ({ items }) => ({ items: typeof items === 'object' && items !== null ? items : {} }),
  validate({ items }) {
    if (!isPlainRecord(items)) throw new Error('Secure credential store must contain an items object.');
  },
};

export function createCredentialFile(file: string): CredentialFile {
  return Object.freeze({
    readSecureCredentials: () => readVersionedStore(file, SECURE_CREDENTIAL_STORE),
    updateSecureCredentials: (update) => updateVersionedStore(file, SECURE_CREDENTIAL_STORE, update),
  } satisfies CredentialFile);
}

/** Where a service's secret stands. Only the active profile's can be reached. */
export function secureCredentialStorageKey(
  service: string,
  profileId: string | null,
  activeLocalProfileId: string | null,
): string {
  if (GLOBAL_SECURE_CREDENTIAL_SERVICES.has(service)) return service;
  if (!isLocalProfileId(profileId) || profileId !== activeLocalProfileId) {
    throw new Error('Credential access does not match the active local profile.');
  }
  return `${profileId}:${service}`;
}

/** Whether a secret is kept without asking for the protected storage: people tell these in passing. */
export function isSealedUnasked(key: string): boolean {
  return key.endsWith(`:${'told_secrets' satisfies CredentialService}`);
}

export function withItem({ items }: CredentialItems, key: string, item: string): CredentialItems {
  return { items: { ...items, [key]: item } };
}

export function withoutItem({ items }: CredentialItems, key: string): CredentialItems {
  const { [key]: _removed, ...others } = items;
  return { items: others };
}

/** Puts a secret back that was sealed anew. One that was replaced or removed while it was being read stays so. */
export function updateReencryptedCredential(
  store: CredentialItems,
  key: string,
  read: string,
  replacement: string,
): CredentialItems {
  return store.items[key] === read ? withItem(store, key, replacement) : store;
}

/** Stands behind the storage key of what was set aside, before the time of that. */
const SET_ASIDE = ':unreadable-';

/** The storage keys of what was set aside of a secret, the latest first. */
export const setAsideOf = ({ items }: CredentialItems, key: string): readonly string[] =>
  Object.keys(items)
    .filter((name) => name.startsWith(key + SET_ASIDE))
    .sort()
    .reverse();

/** Sets a secret aside that can't be opened, unless it was replaced or removed meanwhile. */
export function withSetAside(store: CredentialItems, key: string, unreadable: string): CredentialItems {
  if (store.items[key] !== unreadable) return store;
  return withItem(withoutItem(store, key), `${key}${SET_ASIDE}${Date.now()}`, unreadable);
}

/**
 * Gives a profile the secrets that once belonged to none: the profile that finds them keeps them, unless it
 * has its own.
 */
export function adoptLegacyItems(store: CredentialItems, profileId: string): CredentialItems {
  return SECURE_CREDENTIAL_SERVICES.filter(
    (service) => !GLOBAL_SECURE_CREDENTIAL_SERVICES.has(service),
  ).reduce((adopted, service) => {
    const item = adopted.items[service];
    if (item === undefined) return adopted;
    const key = `${profileId}:${service}`;
    return withoutItem(withItem(adopted, key, adopted.items[key] ?? item), service);
  }, store);
}
