import { isRecord, type JsonRecord, membersOf, pick, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { brokerReplyError } from '../broker-reply.ts';
import type { Credentials } from '../credentials/credentials.ts';
import type { AccountSession } from '../session/account-session.ts';
import { normalizeEmail, publicAccountEmail } from './account-email.ts';
import type { RequestAccount } from './account-requests.ts';

/** The account as the user sees it. */
export interface AccountStatus {
  readonly connected: boolean;
  /** Only a code from the user's mail brings the account back. */
  readonly recoveryRequired: boolean;
  readonly primaryEmail: string | null;
  readonly verified: boolean;
  readonly verificationMethod: unknown;
  /** What verifying the address brings, in the service's words. */
  readonly benefits: { readonly [Name in (typeof BENEFITS)[number]]?: unknown } | null;
  /** An address that the user could verify at once, being signed in to it here. */
  readonly candidateEmail: string | null;
  readonly candidateAvailable: boolean;
  readonly candidateUpdatedAt: unknown;
}

const BENEFITS = ['verificationSummary', 'candidateVerificationSummary', 'verificationBenefit'] as const;
const LONGEST_BENEFIT = 500;
const MINUTE_MS = 60_000;

export function createAccountStatus(
  requestAccount: RequestAccount,
  { getCredential }: Pick<Credentials, 'getCredential'>,
  { isRecoveryRequired }: Pick<AccountSession, 'isRecoveryRequired'>,
) {
  /** As the service describes it. Null without access. */
  async function hostedAccountStatus(): Promise<JsonRecord | null> {
    const reply = await requestAccount('/auth/v1/account', { identify: true });
    if (reply && !reply.ok) throw brokerReplyError(reply, 'Could not load account status.');
    return reply && membersOf(reply.body.account);
  }

  async function brokerAccountStatus(): Promise<AccountStatus> {
    const [credential, google] = await Promise.all([
      getCredential('orvan_broker'),
      getCredential('google_workspace'),
    ]);
    const account = await hostedAccountStatus().catch(() => null);
    const candidateEmail = normalizeEmail(google?.email) || null;
    return {
      connected: account !== null,
      recoveryRequired: isRecoveryRequired(),
      primaryEmail: publicAccountEmail(account ? account.primaryEmail : credential?.email),
      verified: account?.verified === true,
      verificationMethod: account?.verificationMethod ?? null,
      benefits: readBenefits(account?.benefits),
      candidateEmail,
      candidateAvailable: candidateEmail !== null && identityTokenIsFresh(google?.idToken),
      candidateUpdatedAt: google?.savedAt ?? null,
    };
  }

  return { hostedAccountStatus, brokerAccountStatus };
}

function readBenefits(value: unknown): AccountStatus['benefits'] {
  if (!isRecord(value)) return null;
  const texts = Object.entries(pick(value, BENEFITS)).filter(
    ([, text]) => typeof text === 'string' && text.length <= LONGEST_BENEFIT,
  );
  return Object.fromEntries(texts);
}

/** Only decides what is offered: whoever takes the token checks its signature. */
function identityTokenIsFresh(token: unknown): boolean {
  const [, claims = ''] = textOf(token).trim().split('.');
  const { exp } = membersOf(parseJson(Buffer.from(claims, 'base64url').toString('utf8')));
  return Number(exp) * 1000 > Date.now() + MINUTE_MS;
}
