import { isFilledText, membersOf } from '#shared/checks.ts';
import type { WebHandoff, WebSession } from '#shared/contracts/hosted-replies.ts';
import { brokerReplyError } from '../broker-reply.ts';
import type { RequestAccount } from './account-requests.ts';

/** Lets the user into the account's web pages without another sign-in. */
export function createWebAccess(requestAccount: RequestAccount) {
  async function request(
    kind: 'session' | 'handoff',
    required: readonly (keyof WebSession | keyof WebHandoff)[],
  ) {
    const reply = await requestAccount(`/auth/v1/web/desktop/${kind}`, { method: 'POST', identify: true });
    if (!reply) throw new Error('Account details are not available.');
    const given = membersOf(reply.body[kind]);
    if (reply.ok && required.every((field) => isFilledText(given[field]))) return given;
    throw brokerReplyError(reply, 'Could not open account details.');
  }

  return {
    requestBrokerWebSession: async () => (await request('session', ['token'])) as WebSession,

    async requestBrokerWebHandoff(): Promise<WebHandoff> {
      const { challenge, secret, expiresIn } = await request('handoff', ['challenge', 'secret']);
      return { challenge, secret, expiresIn } as WebHandoff;
    },
  };
}
