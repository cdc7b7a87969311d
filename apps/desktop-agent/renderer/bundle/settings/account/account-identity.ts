import { BRAND_NAME } from '#shared/brand-config.ts';
import { isRecord, membersOf } from '#shared/checks.ts';
import { errorMessage, failureFacts } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { AccountFailure, AccountStatus, SentVerification } from '#shared/settings/account.ts';
import type { AccountIdentityFeature, VerificationSource } from '../../../contracts/settings/contract.ts';
import { emailVerificationPrompt } from '../../../page/results/email-verification-prompt.ts';
import { sendPageEvent } from '../../../page/utilities/page-events.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import { feature } from '../../core/registry.ts';
import { askPerson } from '../ask-person.ts';
import { failed, pending, type Status, succeeded } from '../cards/setting-card.tsx';
import { secureStorageRecovery } from './secure-storage-recovery.ts';

const POLL_MS = 2000;
const MOST_POLLS = 90;

interface AccountState {
  readonly account: AccountStatus | null;
  /** What is going on or has gone wrong. Without it the card says how the account stands. */
  readonly status: Status | null;
  readonly busy: boolean;
  /** It is on this machine only, with the service that came along. */
  readonly isLocal: boolean;
}

export const accountState = createObservableStore<AccountState>({
  account: null,
  status: null,
  busy: false,
  isLocal: false,
});

export async function findOutIfLocal(): Promise<void> {
  const info = await window.orvanBrowser?.getAppInfo?.().catch(() => null);
  if (info?.usesOwnService) accountState.patch({ isLocal: true });
}

/** Who the device's account belongs to, and verifying that by a link in the mail. */
export const accountIdentity: AccountIdentityFeature = { load, beginChange, requestVerification };

const verifications = createEpoch();
const tell = (status: Status) => void accountState.patch({ status });

/** The address of the account; empty until it has a verified one. */
export function verifiedEmail(account: AccountStatus | null): string {
  return (account?.verified && account.primaryEmail) || '';
}

async function load(): Promise<AccountStatus | null> {
  try {
    const { account } = await window.OrvanApi.json('/api/account');
    const { account: before, status } = accountState.snapshot();
    const isOther = signature(account) !== signature(before);
    accountState.patch({ account, status: status?.tone === 'pending' && !isOther ? status : null });
    if (isOther) sendPageEvent('account-changed');
    return account;
  } catch (error) {
    tell(failed(errorMessage(error) || 'Could not load account identity.'));
    return null;
  }
}

function signature(account: AccountStatus | null): string {
  return JSON.stringify(account && [account.primaryEmail, account.verified, account.recoveryRequired]);
}

export async function checkVerification(): Promise<void> {
  tell(pending('Checking verification status…'));
  const account = await load();
  if (!account) return;
  if (account.recoveryRequired) accountState.patch({ status: null });
  else if (account.verified) {
    const { isLocal } = accountState.snapshot();
    tell(
      succeeded(isLocal ? 'Email verified.' : 'Email verified. Your account is available across devices.'),
    );
  } else tell({ text: 'Your email isn’t verified yet. Open the link in our latest email, or request one.' });
}

async function requestVerification(email: string) {
  const response = await window.OrvanApi.request('/api/account/request-email-verification', {
    method: 'POST',
    body: { email: email.trim() },
  });
  const answer = await response.json();
  if (answer.ok) return answer.result;
  throw Object.assign(new Error(answer.error || 'Could not send the verification email.'), answer);
}

async function beginChange({ source = 'account' }: { source?: VerificationSource } = {}): Promise<void> {
  const account = await load();
  if (account?.recoveryRequired) return feature('accountRecovery').open();
  // Only the account's own card offers another address to who has a verified one.
  if (!account || (account.verified && source !== 'account')) return;
  const email = (await askForEmail(account, source))?.value.trim();
  if (!email) return;

  accountState.patch({ busy: true, status: pending('Sending verification link…') });
  try {
    const sent = await sendLink(email);
    if (!sent) return;
    tell(pending('Check your email, then return here. Checking for verification…'));
    void followVerification(account);
    await tellOfLink(email, sent);
  } catch (error) {
    await explainFailure(error, source);
  } finally {
    accountState.patch({ busy: false });
  }
}

function askForEmail(account: AccountStatus, source: VerificationSource) {
  const prompt = emailVerificationPrompt(account);
  const general = {
    title: 'Verify your email',
    detail:
      'Verify this device to unlock account benefits and open Billing, invitations, and account support.',
  };
  const change = {
    title: 'Change your email',
    detail: 'We send a link to the new address. Until you open it, your account keeps the one it has.',
  };
  const texts = {
    account: account.verified ? change : general,
    agent_submission: general,
    ai_usage: { title: prompt.title, detail: `You’ve used this month’s free AI credits. ${prompt.message}` },
    onboarding: {
      title: `Keep ${BRAND_NAME} with you`,
      detail: `Verify your email to unlock account benefits and keep ${BRAND_NAME} ready wherever you work.`,
      cancelLabel: 'Not now',
    },
  };
  const benefit = account.benefits?.verificationBenefit;
  return askPerson({
    eyebrow: `Your ${BRAND_NAME} account`,
    ...texts[source],
    supportingPoints: [
      'Your browser data and provider credentials stay on this device.',
      ...(benefit ? [benefit] : []),
    ],
    variant: 'account-access',
    compactForm: true,
    inputLabel: 'Email address',
    inputType: 'email',
    inputRequired: true,
    inputValue: (!account.verified && (account.primaryEmail || account.candidateEmail)) || '',
    confirmLabel: 'Send verification link',
  });
}

/** Tries again for as long as the person wants to let secure storage in. Null when they give up. */
async function sendLink(email: string) {
  for (;;) {
    try {
      return await requestVerification(email);
    } catch (error) {
      const failure = accountFailure(error);
      const hasOnlyReport = failure.enrollmentDebug && !failure.secureStorageRecoveryAction;
      if (!secureStorageRecovery.isFailure(failure) || hasOnlyReport) throw error;
      tell(failed('Secure storage access wasn’t completed. You can try again when ready.'));
      if (!(await secureStorageRecovery.recover(failure))) return null;
      tell(pending('Waiting for secure storage access…'));
    }
  }
}

function tellOfLink(email: string, { linkLifetimeText: lifetime, savedIn }: SentVerification) {
  const place = savedIn
    ? { title: 'Your verification link is ready', detail: `The one-time link lies in ${savedIn}.` }
    : {
        eyebrow: 'Check your inbox',
        title: 'Your verification link is on its way',
        detail: `We sent a one-time link to ${email}.`,
      };
  return askPerson({
    ...place,
    detail: `${place.detail} Open it in any browser to verify this device and unlock your ${BRAND_NAME} account.`,
    supportingPoints: [
      ...(typeof lifetime === 'string' ? [lifetime] : []),
      `After you open it, return here—${BRAND_NAME} will update this screen automatically.`,
    ],
    confirmLabel: 'Got it',
  });
}

async function followVerification(before: AccountStatus): Promise<void> {
  const isLatest = verifications.begin();
  for (let poll = 0; poll < MOST_POLLS; poll++) {
    await new Promise((resolve) => setTimeout(resolve, POLL_MS));
    if (!isLatest()) return;
    const email = verifiedEmail(await load());
    if (email && email !== verifiedEmail(before)) return;
  }
  tell({ text: 'Email verification was not completed. You can try again when ready.' });
}

/** What the runtime told with the failure. */
function accountFailure(error: unknown): AccountFailure {
  const { code, secureStorageRecoveryAction } = failureFacts(error);
  const { enrollmentDebug } = membersOf(error);
  const { first, current } = membersOf(enrollmentDebug);
  const reports = { first: membersOf(first), current: membersOf(current) };
  return {
    code,
    secureStorageRecoveryAction,
    ...(isRecord(enrollmentDebug) && { enrollmentDebug: reports }),
  };
}

async function explainFailure(error: unknown, source: VerificationSource): Promise<void> {
  const failure = accountFailure(error);
  if (failure.code === 'AUTH_SESSION_REVOKED') {
    tell(failed('Your account session expired. Restore access with your verified email.'));
    return feature('accountRecovery').open();
  }
  const message = errorMessage(error) || 'Could not start email verification.';
  tell(failed(message));
  // Anywhere else the account's card is not in sight.
  if (source !== 'account') feature('toast').show(message);
  if (!failure.enrollmentDebug) return;

  const report = failure.enrollmentDebug.first ?? failure.enrollmentDebug.current;
  const text = JSON.stringify(failure.enrollmentDebug, null, 2);
  const wantsExport = await askPerson({
    variant: 'review',
    eyebrow: 'Enrollment debug build',
    title: 'Account setup failed',
    detail: message,
    supportingPoints: [
      'Copy this report or export diagnostics and send it to the developer. The first failure is preserved.',
    ],
    reviewMetadata: [
      { label: 'First failure stage', value: report?.stage ?? 'unknown' },
      { label: 'HTTP status', value: report?.enrollmentHttpStatus ?? 'No response received' },
      { label: 'Client request ID', value: report?.clientRequestId ?? 'Not sent' },
    ],
    reviewSections: [{ label: 'Debug report', content: text }],
    reviewLabel: 'Enrollment debug details',
    copyLabel: 'Copy debug report',
    copyText: text,
    cancelLabel: 'Close',
    confirmLabel: 'Export diagnostics',
  });
  if (wantsExport) await window.orvanBrowser?.exportDiagnostics?.();
}
