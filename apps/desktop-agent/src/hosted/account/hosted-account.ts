import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { Credentials } from '../credentials/credentials.ts';
import type { HostedSession } from '../session/hosted-session.ts';
import { createAccountDeletion } from './account-deletion.ts';
import { createAccountRequests } from './account-requests.ts';
import { createAccountStatus } from './account-status.ts';
import { createDeviceRecovery } from './device-recovery.ts';
import { createEmailVerification } from './email-verification.ts';
import { createUsageRequests } from './usage-requests.ts';
import { createWebAccess } from './web-access.ts';

/** Everything that the account service does with an account once the device has one. */
export type HostedAccount = ReturnType<typeof createHostedAccount>;

export function createHostedAccount(
  env: EnvironmentVariables,
  credentials: Credentials,
  session: HostedSession,
) {
  const requestAccount = createAccountRequests(env, session);
  const status = createAccountStatus(requestAccount, credentials, session);
  return Object.freeze({
    ...status,
    ...createEmailVerification(env, requestAccount, session),
    ...createWebAccess(requestAccount),
    ...createAccountDeletion(env, credentials, session),
    ...createDeviceRecovery(credentials, session, status.hostedAccountStatus),
    ...createUsageRequests(requestAccount),
  });
}
