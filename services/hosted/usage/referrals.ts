import { membersOf, textOf } from '#shared/checks.ts';
import type { Accounts } from '../accounts/accounts.ts';
import type { RequireAccess } from '../accounts/require-access.ts';
import { accept, refuse } from '../http/replies.ts';
import type { Routes } from '../http/route.ts';

/** The credits for an invitation. The welcome promises as much. */
const REWARD = { rewardCredits: 200, friendRewardCredits: 200 };

/** The routes for invitations. An account's own id is its invitation code. */
export function referralRoutes(accounts: Accounts, requireAccess: RequireAccess): Routes {
  return {
    'POST /usage/v1/referrals': requireAccess((_request, { accountId }) =>
      accept({ code: accountId, ...REWARD }),
    ),
    'POST /usage/v1/referrals/redeem': requireAccess(({ body }, { accountId }) => {
      const code = textOf(membersOf(body).code);
      if (!accounts.findAccount(code)) return refuse(UNKNOWN_CODE);
      return code === accountId ? refuse(OWN_CODE) : accept({ redeemed: true, claimed: true, ...REWARD });
    }),
  };
}

const UNKNOWN_CODE = { status: 404, code: 'REFERRAL_NOT_FOUND', message: 'This invitation does not exist.' };
const OWN_CODE = { status: 409, code: 'REFERRAL_OWN', message: 'You cannot use your own invitation.' };
