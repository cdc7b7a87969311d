import { BRAND_NAME } from '#shared/brand-config.ts';
import { codedError, errorMessage } from '#shared/coded-error.ts';
import type { SecureStorageRecoveryAction, SecureStorageSetupStatus } from '#shared/processes/credentials.ts';
import { hostLog } from '../../app/host-log.ts';

/**
 * Whether the person has let the application use the protected storage. The first use may have the system ask for a
 * permission, so nothing touches it before an action of theirs wants it, nor after it has failed.
 */
export interface SecureStorageSetup {
  /** For each profile that becomes active. Whoever has secrets already has allowed it before there was a choice. */
  initialize(profile: { readonly hasCredentials: boolean }): void;
  status(): SecureStorageSetupStatus;
  requireEnabled(): void;
  enable(): { readonly enabled: true };
  /** Puts the question off until the person wants the storage again. */
  defer(action?: SecureStorageRecoveryAction): void;
}

export function createSecureStorageSetup(preference: {
  /** Undefined while the profile has not decided. */
  readonly readEnabled: () => boolean | undefined;
  readonly writeEnabled: (enabled: boolean) => unknown;
  readonly enabled?: () => void;
}): SecureStorageSetup {
  let enabled = false;
  let interrupted = false;
  let recoveryAction: SecureStorageRecoveryAction | undefined;

  return Object.freeze({
    initialize({ hasCredentials }: { readonly hasCredentials: boolean }) {
      const choice = preference.readEnabled();
      enabled = choice ?? hasCredentials;
      interrupted = choice === false;
    },

    status: () => ({
      enabled,
      ...(interrupted && { interrupted }),
      ...(recoveryAction && { secureStorageRecoveryAction: recoveryAction }),
    }),

    requireEnabled() {
      if (enabled) return;
      throw codedError(
        'SECURE_STORAGE_SETUP_REQUIRED',
        'Secure storage access is needed for this action. You can keep browsing and try again later.',
      );
    },

    enable() {
      if (recoveryAction === 'restart') {
        throw codedError(
          'SECURE_STORAGE_UNAVAILABLE',
          `Restart ${BRAND_NAME} to request secure storage access again. You can keep browsing until then.`,
          { secureStorageRecoveryAction: recoveryAction },
        );
      }
      if (!enabled) preference.writeEnabled(true);
      enabled = true;
      interrupted = false;
      recoveryAction = undefined;
      preference.enabled?.();
      return { enabled };
    },

    defer(action?: SecureStorageRecoveryAction) {
      enabled = false;
      interrupted = true;
      recoveryAction = action;
      try {
        preference.writeEnabled(false);
      } catch (error) {
        // It is one failure already that brought us here, and that one is to be told.
        hostLog.warn(`Could not store that secure storage is off: ${errorMessage(error)}`);
      }
    },
  } satisfies SecureStorageSetup);
}
