import { BRAND_NAME } from '#shared/brand-config.ts';
import { isStorageRefusal } from '#shared/processes/credentials.ts';
import type { AccountFailure } from '#shared/settings/account.ts';
import type { SecureStorageRecoveryFeature } from '../../../contracts/settings/contract.ts';
import { askPerson } from '../ask-person.ts';

const POINTS = [
  'If macOS asks for a Keychain password, use the password for your login Keychain.',
  'You can keep browsing. Your existing account and saved data are kept.',
];

const RETRY = {
  title: 'Allow secure storage access',
  detail:
    'Secure storage access wasn’t completed. Try again when you’re ready and respond to the system permission prompt.',
  supportingPoints: POINTS,
  confirmLabel: 'Try again',
};

const RESTART = {
  title: `Restart ${BRAND_NAME} to try again`,
  detail: `${BRAND_NAME} couldn’t access secure storage. Restart the app to request access again, then repeat your action.`,
  supportingPoints: [...POINTS, 'Finish any work in open pages before restarting.'],
  confirmLabel: `Restart ${BRAND_NAME}`,
};

/** What the person can do when the system's protected storage refuses. */
export const secureStorageRecovery: SecureStorageRecoveryFeature = {
  isFailure: (failure) => isStorageRefusal(failure?.code ?? '') || failure?.reason === 'secure_storage',
  recover,
};

async function recover({ secureStorageRecoveryAction, enrollmentDebug }: AccountFailure): Promise<boolean> {
  const needsRestart = secureStorageRecoveryAction === 'restart';
  const confirmed = await askPerson({
    eyebrow: 'Secure storage',
    cancelLabel: 'Keep browsing',
    ...(needsRestart ? RESTART : RETRY),
    ...(enrollmentDebug && {
      copyLabel: 'Copy debug report',
      copyText: JSON.stringify(enrollmentDebug, null, 2),
    }),
  });
  if (!confirmed || !needsRestart) return confirmed !== null;

  const restarted = await window.orvanBrowser?.restartForSecureStorage?.().catch(() => null);
  if (!restarted?.ok) {
    await askPerson({
      title: `Restart ${BRAND_NAME} manually`,
      detail: `Quit ${BRAND_NAME} completely, reopen it, then try your action again.`,
      confirmLabel: 'Got it',
    });
  }
  return false;
}
