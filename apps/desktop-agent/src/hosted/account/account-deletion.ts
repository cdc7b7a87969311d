import { BRAND_NAME } from '#shared/brand-config.ts';
import type { JsonRecord } from '#shared/checks.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { brokerServiceBaseUrl, getAIBrokerConfig } from '../broker-config.ts';
import { brokerReplyError, readBrokerReply } from '../broker-reply.ts';
import type { Credentials } from '../credentials/credentials.ts';
import type { HostedSession } from '../session/hosted-session.ts';
import { BROKER_SESSION_TIMEOUT_MS } from '../session/session-requests.ts';

export type AccountDeletion = JsonRecord | { readonly deleted: false; readonly reason: 'not_connected' };

export function createAccountDeletion(
  env: EnvironmentVariables,
  { getCredential }: Pick<Credentials, 'getCredential'>,
  { restoreBrokerAccess, resetBrokerAccess, fetchBrokerRequest }: HostedSession,
) {
  /** Whether there is an account to delete: without one, asking for access would create it first. */
  async function hasAccount(): Promise<boolean> {
    if (!brokerServiceBaseUrl(env)) return false;
    return Boolean(getAIBrokerConfig(env).token || (await getCredential('orvan_broker'))?.refreshToken);
  }

  return {
    async deleteBrokerAccount(): Promise<AccountDeletion> {
      if (!(await hasAccount())) {
        await resetBrokerAccess({ deleteCredentials: true });
        return { deleted: false, reason: 'not_connected' };
      }
      // The credential is the only way to the account, so it must not go before the account is gone.
      await restoreBrokerAccess();
      const url = `${brokerServiceBaseUrl(env)}/auth/v1/account`;
      const signal = AbortSignal.timeout(BROKER_SESSION_TIMEOUT_MS);
      const reply = await readBrokerReply(
        await fetchBrokerRequest(getAIBrokerConfig(env), url, { method: 'DELETE', signal }),
      );
      if (!reply.ok) throw brokerReplyError(reply, `${BRAND_NAME} could not delete the beta account.`);
      await resetBrokerAccess({ deleteCredentials: true });
      return reply.body;
    },
  };
}
