import { randomBytes } from 'node:crypto';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import { isEmailAddress } from '#shared/text/email-address.ts';
import { accept, refuseRequest, showPage } from '../http/replies.ts';
import type { Reply, Routes, ServiceRequest } from '../http/route.ts';
import type { SendMail } from '../mail.ts';
import { type Accounts, normalizeEmail } from './accounts.ts';
import type { RequireAccess } from './require-access.ts';
import type { Device } from './types.ts';

const WEB_SESSION_SECONDS = 3600;
const HANDOFF_SECONDS = 60;

export function accountRoutes(accounts: Accounts, requireAccess: RequireAccess, sendMail: SendMail): Routes {
  return {
    'GET /auth/v1/account': requireAccess(describe),
    'DELETE /auth/v1/account': requireAccess(remove),
    'POST /auth/v1/email/request': requireAccess(requestVerification),
    'GET /auth/v1/email/confirm': confirmEmail,
    'POST /auth/v1/web/desktop/session': requireAccess(() =>
      accept({ session: { token: secretText(), expiresIn: WEB_SESSION_SECONDS } }),
    ),
    'POST /auth/v1/web/desktop/handoff': requireAccess(() =>
      accept({ handoff: { challenge: secretText(), secret: secretText(), expiresIn: HANDOFF_SECONDS } }),
    ),
  };

  function describe(_request: ServiceRequest, device: Device) {
    const { email, verified } = accounts.accountOf(device);
    return accept({
      account: {
        primaryEmail: email,
        verified,
        verificationMethod: verified ? 'email' : null,
        benefits: { verificationBenefit: BENEFIT },
      },
    });
  }

  function remove(_request: ServiceRequest, device: Device) {
    accounts.remove(accounts.accountOf(device));
    return accept({ deleted: true });
  }

  async function requestVerification(request: ServiceRequest, device: Device) {
    const email = normalizeEmail(textOf(membersOf(request.body).email));
    if (!isEmailAddress(email)) return refuseRequest('This is no email address.');
    const key = accounts.offerEmail(accounts.accountOf(device), email);
    const link = `${request.serviceUrl}/auth/v1/email/confirm?key=${key}`;
    const savedIn = await sendMail({
      to: email,
      subject: 'Confirm your email address',
      text: `Open ${link}`,
    });
    return accept({ savedIn });
  }

  /** Confirms an address when the link in the mail is opened. */
  function confirmEmail({ query }: ServiceRequest): Reply {
    return accounts.confirmEmail(query.get('key') ?? '')
      ? showPage(200, 'Your email is verified', `You can close this page and go back to ${BRAND_NAME}.`)
      : showPage(410, 'This link is no longer valid', `Ask for a new one in ${BRAND_NAME}, under Account.`);
  }
}

const BENEFIT = 'A verified email address gets you back into your account when a device has lost it.';

function secretText(): string {
  return randomBytes(32).toString('base64url');
}
