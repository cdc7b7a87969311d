import { reportDamage } from '#common/storage/damage-reports.ts';
import type { CredentialService } from '#shared/processes/credentials.ts';
import {
  type CredentialFile,
  secureCredentialStorageKey,
  setAsideOf,
  withItem,
  withoutItem,
  withSetAside,
} from './credential-file.ts';
import type { SecureStorage } from './secure-storage.ts';
import { isUnreadable } from './secure-storage-error.ts';

/** What the host itself keeps sealed: one text for a service and profile. Both fail for any but the active profile. */
export interface SealedTexts {
  /**
   * Undefined when nothing has been kept. Fails while the protected storage can't be used. What nobody can open any more
   * is set aside, and the person is told.
   */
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

  /** Undefined for what nobody can open any more. */
  async function open(item: string): Promise<string | undefined> {
    try {
      return (await storage.decryptSecureString(Buffer.from(item, 'base64'))).text;
    } catch (error) {
      if (isUnreadable(error)) return undefined;
      throw error;
    }
  }

  return Object.freeze({
    async read(service, profileId) {
      const key = keyOf(service, profileId);
      const store = await file.readSecureCredentials();
      const item = store.items[key];
      const text = item && (await open(item));
      if (text !== undefined) return text;
      if (item) await file.updateSecureCredentials((latest) => withSetAside(latest, key, item));
      for (const name of setAsideOf(store, key)) {
        const former = store.items[name]!;
        const formerText = await open(former);
        if (formerText === undefined) continue;
        // Its key is back, as where somebody changes between two desktops that have a keyring each.
        await file.updateSecureCredentials((latest) => withItem(withoutItem(latest, name), key, former));
        return formerText;
      }
      if (item) reportDamage('credentials');
      return undefined;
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
