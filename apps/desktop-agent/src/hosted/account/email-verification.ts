import { codedError } from '#shared/coded-error.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import {
  containsPrivateAccountInfrastructureDetail,
  EMAIL_VERIFICATION_DELIVERY_UNAVAILABLE,
} from '#shared/text/verification-email.ts';
import { brokerServiceBaseUrl } from '../broker-config.ts';
import { type BrokerReply, brokerReplyError } from '../broker-reply.ts';
import type { AccountSession } from '../session/account-session.ts';
import { normalizeEmail } from './account-email.ts';
import type { RequestAccount } from './account-requests.ts';

export interface VerificationContext {
  readonly analyticsConsent?: unknown;
  readonly platform?: string;
}

export function createEmailVerification(
  env: EnvironmentVariables,
  requestAccount: RequestAccount,
  { isRecoveryRequired, restoreBrokerAccess }: AccountSession,
) {
  return {
    /** Has the service send a mail by which the user proves that the address is theirs. */
    async requestBrokerEmailVerification(
      address: unknown,
      { analyticsConsent, platform }: VerificationContext = {},
    ): Promise<BrokerReply['body']> {
      const email = normalizeEmail(address);
      if (!email) throw new Error('Enter a valid email address.');
      if (!brokerServiceBaseUrl(env)) throw notAvailable();
      if (isRecoveryRequired()) {
        throw codedError('AUTH_SESSION_REVOKED', 'Restore account access before verifying an email.', {
          status: 401,
        });
      }
      await restoreBrokerAccess();
      const body = {
        email,
        analyticsConsent: analyticsConsent || undefined,
        platform: platform || undefined,
      };
      const reply = await requestAccount('/auth/v1/email/request', {
        method: 'POST',
        body,
        identify: true,
      }).catch((cause) => {
        throw notDelivered(cause);
      });
      if (!reply) throw notAvailable();
      if (reply.ok) return reply.body;
      const error = brokerReplyError(reply, 'Could not send the verification email.');
      // How the service works inside is none of the user's business.
      const isPrivate = reply.status >= 500 || containsPrivateAccountInfrastructureDetail(error.message);
      throw isPrivate ? notDelivered() : error;
    },
  };
}

function notAvailable(): Error {
  return new Error('Email verification is not available.');
}

function notDelivered(cause?: unknown): Error {
  return codedError('EMAIL_VERIFICATION_DELIVERY_UNAVAILABLE', EMAIL_VERIFICATION_DELIVERY_UNAVAILABLE, {
    status: 503,
    cause,
  });
}
