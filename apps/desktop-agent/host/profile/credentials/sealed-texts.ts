import type { CredentialService } from '#shared/processes/credentials.ts';
import { type CredentialFile, secureCredentialStorageKey, withItem } from './credential-file.ts';
import type { SecureStorage } from './secure-storage.ts';

/** What the host itself keeps sealed: one text for a service and profile. Both fail for any but the active profile. */
export interface SealedTexts {
  /** Undefined when nothing has been kept. Fails when it can't be opened. */
  read(service: CredentialService, profileId: string): Promise<string | undefined>;
  write(service: CredentialService, profileId: string, text: string): Promise<void>;
}

export function createSealedTexts(options: {
  readonly file: CredentialFile;
  readonly storage: Pick<SecureStorage, 'encryptSecureString' | 'decryptSecureString'>;
  readonly activeLocalProfileId: () => string | null;
}): SealedTexts {
  const { file, storage, activeLocalProfileId } = options;
  const keyOf = (service: CredentialService, profileId: string) =>
    secureCredentialStorageKey(service, profileId, activeLocalProfileId());

  return Object.freeze({
    async read(service, profileId) {
      const key = keyOf(service, profileId);
      const item = (await file.readSecureCredentials()).items[key];
      if (item === undefined) return undefined;
      return (await storage.decryptSecureString(Buffer.from(item, 'base64'))).text;
    },

    async write(service, profileId, text) {
      const key = keyOf(service, profileId);
      const item = Buffer.from(await storage.encryptSecureString(text)).toString('base64');
      // The profile may have been left while the text was being sealed.
      keyOf(service, profileId);
      await file.updateSecureCredentials((store) => withItem(store, key, item));
    },
  } satisfies SealedTexts);
}
