import { failureFacts } from '#shared/coded-error.ts';
import type { Decrypted, Secrets } from '#shell/types/index.ts';
import { adoptLegacyItems, type CredentialFile } from './credential-file.ts';
import { createSecureStorageOperations, type SecureStorageOperations } from './secure-storage-operations.ts';
import { createSecureStorageSetup, type SecureStorageSetup } from './secure-storage-setup.ts';

/** The protected storage as every feature of the host may use it: only once the person has let it. */
export interface SecureStorage extends Pick<SecureStorageOperations, 'verify' | 'isReady' | 'state'> {
  readonly setup: SecureStorageSetup;
  encryptSecureString(text: string): Promise<Uint8Array>;
  decryptSecureString(sealed: Uint8Array): Promise<Decrypted>;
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
      setup.defer(failureFacts(error).secureStorageRecoveryAction);
      throw error;
    }
  }

  return Object.freeze({
    setup,
    encryptSecureString: (text: string) => guarded(() => operations.encryptString(text)),
    decryptSecureString: (sealed: Uint8Array) => guarded(() => operations.decryptString(sealed)),
    verify: operations.verify,
    isReady: operations.isReady,
    state: operations.state,
  });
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
    setup.initialize({ hasCredentials: Object.keys(items).length > 0 });
  };
}
