import { membersOf, textOf } from '#shared/checks.ts';
import { accept, refuse, refuseRequest } from '../http/replies.ts';
import type { Reply, Routes, ServiceRequest } from '../http/route.ts';
import type { SendMail } from '../mail.ts';
import type { Accounts } from './accounts.ts';

/** How a device comes in, stays in and gets back in. It has no access token yet, so it shows none. */
export function sessionRoutes(accounts: Accounts, sendMail: SendMail): Routes {
  return {
    'POST /auth/v1/enroll': enroll,
    'POST /auth/v1/token': refresh,
    'POST /auth/v1/recovery/request': requestRecovery,
    'POST /auth/v1/recovery/complete': completeRecovery,
  };

  function enroll({ body }: ServiceRequest): Reply {
    if (!textOf(membersOf(body).installationId)) return refuseRequest('An installation must name itself.');
    return accept({ session: accounts.enroll() });
  }

  function refresh({ body }: ServiceRequest): Reply {
    const { deviceId, refreshToken, refreshRequestId } = membersOf(body);
    if (!textOf(refreshRequestId)) return refuseRequest('A refresh must name itself.');
    const session = accounts.refresh(textOf(deviceId), textOf(refreshToken), textOf(refreshRequestId));
    return session ? accept({ session }) : refuse(REVOKED);
  }

  async function requestRecovery({ body }: ServiceRequest): Promise<Reply> {
    const { deviceId, email } = membersOf(body);
    const { challenge, mailTo } = accounts.challengeRecovery(textOf(deviceId), textOf(email));
    if (mailTo) {
      await sendMail({ to: mailTo, subject: 'Your recovery code', text: `Your code is ${challenge.code}.` });
    }
    const expiresAt = new Date(challenge.expiresAt).toISOString();
    return accept({ session: { challengeId: challenge.id, expiresAt } });
  }

  function completeRecovery({ body }: ServiceRequest): Reply {
    const { deviceId, challengeId, code } = membersOf(body);
    const session = accounts.recover(textOf(deviceId), textOf(challengeId), textOf(code));
    return session ? accept({ session }) : refuse(WRONG_CODE);
  }
}

const REVOKED = {
  status: 401,
  code: 'AUTH_SESSION_REVOKED',
  message: 'This device no longer has access to its account.',
};

const WRONG_CODE = {
  status: 400,
  code: 'AUTH_RECOVERY_INVALID',
  message: 'This code is wrong or has expired.',
};
