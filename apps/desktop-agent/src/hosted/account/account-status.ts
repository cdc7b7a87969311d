import { isRecord, membersOf, pick, textOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { ACCOUNT_BENEFITS, type AccountStatus } from '#shared/settings/account.ts';
import { brokerReplyError } from '../broker-reply.ts';
import type { Credentials } from '../credentials/credentials.ts';
import type { AccountSession } from '../session/account-session.ts';
import { normalizeEmail, publicAccountEmail } from './account-email.ts';
import type { RequestAccount } from './account-requests.ts';

const LONGEST_BENEFIT = 500;
const MINUTE_MS = 60_000;

export function createAccountStatus(
  requestAccount: RequestAccount,
  { getCredential }: Pick<Credentials, 'getCredential'>,
  { isRecoveryRequired }: Pick<AccountSession, 'isRecoveryRequired'>,
) {
  /** The account as the service describes it. Null without access. */
  async function hostedAccountStatus() {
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
  const texts = Object.entries(pick(value, ACCOUNT_BENEFITS)).filter(
    ([, text]) => typeof text === 'string' && text.length <= LONGEST_BENEFIT,
  );
  return Object.fromEntries(texts);
}

/**
 * Whether an identity token is still good. That only decides what is offered: whoever takes the token checks
 * its signature.
 */
function identityTokenIsFresh(token: unknown): boolean {
  const [, claims = ''] = textOf(token).trim().split('.');
  const { exp } = membersOf(parseJson(Buffer.from(claims, 'base64url').toString('utf8')));
  return Number(exp) * 1000 > Date.now() + MINUTE_MS;
}
