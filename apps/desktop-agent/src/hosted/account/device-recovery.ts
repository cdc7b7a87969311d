import { membersOf, textOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type { RecoveryRequest } from '#shared/settings/account.ts';
import type { BodyOf } from '../../runtime/body-readers.ts';
import type { Credentials } from '../credentials/credentials.ts';
import type { PublicStatus } from '../session/broker-session.ts';
import type { HostedSession } from '../session/hosted-session.ts';

/** Brings the account back to a device that the service no longer lets in. */
export function createDeviceRecovery(
  { getCredential }: Pick<Credentials, 'getCredential'>,
  { requestSession, adoptSession, clearRecoveryRequired }: HostedSession,
  hostedAccountStatus: () => Promise<object | null>,
) {
  const savedDeviceId = async () => textOf((await getCredential('orvan_broker'))?.deviceId);

  return {
    async requestDeviceRecovery(email: unknown): Promise<RecoveryRequest> {
      // What the user sees may be older than the access that has come back since.
      if (await hostedAccountStatus().catch(() => null)) {
        clearRecoveryRequired();
        return { connected: true };
      }
      const deviceId = await savedDeviceId();
      if (!deviceId) {
        throw codedError('AUTH_REQUEST_INVALID', 'This device has no saved account. Contact support.');
      }
      const { session } = await requestSession('/auth/v1/recovery/request', { deviceId, email });
      const { challengeId, expiresAt } = membersOf(session);
      return { challengeId, expiresAt };
    },

    completeDeviceRecovery({
      challengeId,
      code,
    }: BodyOf<'POST /api/account/recovery/complete'>): Promise<PublicStatus> {
      return adoptSession(async () => {
        const deviceId = await savedDeviceId();
        if (!deviceId) throw new Error('This device has no saved account.');
        const request = { deviceId, challengeId, code };
        return (await requestSession('/auth/v1/recovery/complete', request)).session;
      });
    },
  };
}
