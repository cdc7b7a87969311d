import type { UnreadMembers } from '../checks.ts';
import type { BrowserAllowance, BrowserOffer } from '../installation/contract.ts';
import type { AccountStatus, SentVerification } from '../settings/account.ts';

/**
 * What the hosted service replies beside `ok` when all went well, except for AI operations and signed content. The
 * service must reply so, and who asks takes the names from here; the values are still to be checked.
 */
export interface HostedReplies {
  'GET /auth/v1/account': { readonly account: HostedAccountFacts };
  'DELETE /auth/v1/account': { readonly deleted: boolean };
  'POST /auth/v1/email/request': Pick<SentVerification, 'linkLifetimeText'> & { readonly savedIn: unknown };
  'POST /auth/v1/web/desktop/session': { readonly session: WebSession };
  'POST /auth/v1/web/desktop/handoff': { readonly handoff: WebHandoff };
  'POST /auth/v1/analytics/desktop-event': { readonly tracked: boolean };
  'POST /auth/v1/analytics/lifecycle': { readonly scheduled: boolean };
  'POST /auth/v1/analytics/profile': { readonly scheduled: boolean };
  'POST /usage/v1/referrals': Invitation;
  'POST /usage/v1/referrals/redeem': RedeemedInvitation;
  'GET /usage/v1/billing/default-browser': ReportedAllowance;
  'POST /usage/v1/billing/default-browser': ReportedAllowance;
  'GET /public/v1/default-browser-offer': { readonly offer: Required<BrowserOffer> };
  'POST /support/v1/feedback': {
    readonly id: string;
    readonly submissionId: string;
    readonly reachesSupport: boolean;
  };

  'POST /automation/v1/automation-submissions': { readonly created: boolean; readonly submission: unknown };
  'GET /automation/v1/automation-submissions/mine': { readonly submissions: readonly unknown[] };
  'GET /automation/v1/community-automations': { readonly workflows: readonly unknown[] };
  'POST /automation/v1/skill-catalog/search': { readonly packages: readonly unknown[] };
  'GET /automation/v1/skill-catalog/packages/*': { readonly envelope: unknown };
  'POST /agents/v1/configurations': { readonly configuration: unknown };
  'GET /agents/v1/configurations/admin/*': { readonly configuration: unknown };
  'POST /agents/v1/submissions': { readonly submission: unknown };
  'GET /agents/v1/submissions/mine': { readonly submissions: readonly unknown[] };
}

/** The body of a reply from this path. One that is not listed may hold anything. */
export type HostedReplyAt<Path extends string> = UnreadMembers<
  [ReplyAt<Path>] extends [never] ? Readonly<Record<string, unknown>> : ReplyAt<Path>
>;

type ReplyAt<Path extends string> = {
  [Route in keyof HostedReplies]: Route extends `${string} ${Path}` ? HostedReplies[Route] : never;
}[keyof HostedReplies];

/** The host does without whatever is missing; the service has all of it. */
interface ReportedAllowance extends Pick<BrowserAllowance, 'confirmation'> {
  readonly accountId: string;
  readonly policy: Required<BrowserOffer>;
  readonly allowance: Required<NonNullable<BrowserAllowance['allowance']>>;
  readonly balance: Required<NonNullable<BrowserAllowance['balance']>>;
}

interface HostedAccountFacts extends Pick<AccountStatus, 'verified' | 'verificationMethod' | 'benefits'> {
  readonly primaryEmail: string;
}

export interface WebSession {
  readonly token: string;
  /** In seconds. */
  readonly expiresIn: number;
}

/** Redeemed once by the account page for a session of its own. */
export interface WebHandoff {
  readonly challenge: string;
  readonly secret: string;
  readonly expiresIn: number;
}

export interface Invitation {
  readonly code: string;
  readonly url?: string;
  readonly rewardCredits: number;
  readonly friendRewardCredits: number;
}

export interface RedeemedInvitation {
  readonly redeemed: boolean;
  readonly claimed: boolean;
  /** This installation has already taken one up. */
  readonly duplicate?: boolean;
  readonly rewardCredits: number;
  readonly friendRewardCredits: number;
}
