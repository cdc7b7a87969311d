import { codedError, failureFacts } from '#shared/coded-error.ts';
import type { Decrypted, Outcome, Secrets } from '#shell/types/index.ts';
import { adoptLegacyItems, type CredentialFile, isSealedUnasked } from './credential-file.ts';
import { isUnreadable, UNREADABLE } from './secure-storage-error.ts';
import { createSecureStorageOperations, type SecureStorageOperations } from './secure-storage-operations.ts';
import { createSecureStorageSetup, type SecureStorageSetup } from './secure-storage-setup.ts';

/** The protected storage as every feature of the host may use it: only once the person has let it, but for `unasked`. */
export interface SecureStorage extends Pick<SecureStorageOperations, 'verify' | 'isReady' | 'state'> {
  readonly setup: SecureStorageSetup;
  encryptSecureString(text: string): Promise<Uint8Array>;
  decryptSecureString(sealed: Uint8Array): Promise<Decrypted>;
  readonly unasked: UnaskedSealing;
}

/**
 * Sealing for what is kept in passing. Until the person has let the protected storage be used, a key in a file has to
 * do.
 */
export interface UnaskedSealing {
  seal(text: string): Promise<Uint8Array>;
  open(sealed: Uint8Array): Promise<Decrypted>;
}

export function createSecureStorage(options: {
  readonly secrets: Secrets;
  readonly readEnabled: () => boolean | undefined;
  readonly writeEnabled: (enabled: boolean) => unknown;
  readonly platform?: NodeJS.Platform;
}): SecureStorage {
  const operations = createSecureStorageOperations(options.secrets, options.platform);
  const setup = createSecureStorageSetup({ ...options, enabled: operations.forgetFailure });

  async function guarded<Result>(operation: () => Promise<Result>): Promise<Result> {
    setup.requireEnabled();
    try {
      return await operation();
    } catch (error) {
      if (!isUnreadable(error)) setup.defer(failureFacts(error).secureStorageRecoveryAction);
      throw error;
    }
  }

  const encryptSecureString = (text: string) => guarded(() => operations.encryptString(text));
  const decryptSecureString = (sealed: Uint8Array) => guarded(() => operations.decryptString(sealed));
  const isEnabled = () => setup.status().enabled;
  const { unasked } = options.secrets;

  return Object.freeze({
    setup,
    encryptSecureString,
    decryptSecureString,
    unasked: {
      seal: (text: string) => (isEnabled() ? encryptSecureString(text) : valueIn(unasked.encrypt(text))),
      open: (sealed: Uint8Array) =>
        isEnabled() ? decryptSecureString(sealed) : valueIn(unasked.decrypt(sealed)),
    },
    verify: operations.verify,
    isReady: operations.isReady,
    state: operations.state,
  });
}

/**
 * The value that the storage gave, or an error that asks to set it up. It is no failure of the protected
 * storage, which may be all that can open it.
 */
async function valueIn<Value>(outcome: Promise<Outcome<Value>>): Promise<Value> {
  const result = await outcome;
  if (result.ok) return result.value;
  throw codedError(result.code === 'gone' ? UNREADABLE : 'SECURE_STORAGE_SETUP_REQUIRED', result.message);
}

/** What becomes of the secrets when a profile becomes active. */
export function createCredentialFollowUp(options: {
  readonly file: CredentialFile;
  readonly setup: SecureStorageSetup;
  readonly activeLocalProfileId: () => string | null;
}): () => Promise<void> {
  const { file, setup, activeLocalProfileId } = options;

  async function migrateLegacySecureCredentials(profileId: string): Promise<void> {
    const store = await file.readSecureCredentials();
    if (adoptLegacyItems(store, profileId) === store) return;
    await file.updateSecureCredentials((current) => adoptLegacyItems(current, profileId));
  }

  return async () => {
    const profileId = activeLocalProfileId();
    if (!profileId) return;
    await migrateLegacySecureCredentials(profileId);
    const { items } = await file.readSecureCredentials();
    setup.initialize({ hasCredentials: !Object.keys(items).every(isSealedUnasked) });
  };
}
