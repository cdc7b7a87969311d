import { codedError } from '#shared/coded-error.ts';
import type { SecureStorageSetupStatus } from '#shared/processes/credentials.ts';
import type { SecureStorageSetup } from './credential-store.ts';

export function createSecureStorageAccess({ status, enable, verify }: SecureStorageSetup) {
  return {
    secureStorageSetupStatus: (): Promise<SecureStorageSetupStatus> => status(),

    verifySecureStorageAccess: (): Promise<void> => verify(),

    /**
     * Asks for access to the protected storage. Only for something the user has just done: the system may
     * ask.
     */
    async requestSecureStorageAccess(): Promise<void> {
      if ((await status()).enabled || (await enable()).enabled) return;
      throw codedError(
        'SECURE_STORAGE_SETUP_REQUIRED',
        'Secure storage access was skipped. You can keep browsing and try this action again later.',
        { status: 409 },
      );
    },
  };
}
