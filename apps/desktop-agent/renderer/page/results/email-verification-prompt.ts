import type { AccountIdentity } from '../../contracts/tasks/task-execution.ts';

export interface EmailVerificationPrompt {
  /** Null while the account is not known. */
  readonly emailProvided: boolean | null;
  readonly title: string;
  readonly message: string;
}

/** What asks the holder of an account for the e-mail address that credits need. */
export function emailVerificationPrompt(account?: AccountIdentity | null): EmailVerificationPrompt {
  const emailProvided = account ? Boolean(account.primaryEmail || account.candidateEmail) : null;
  const title = `${opening(emailProvided)} to continue using AI`;
  return {
    emailProvided,
    title,
    message: `${title}. Your free allowance renews next month. You can keep browsing while you verify.`,
  };
}

/** What is said once the credits are used up. */
export function creditExhaustionMessage(account?: AccountIdentity | null): string {
  if (account?.verified === false) return emailVerificationPrompt(account).message;
  if (account?.verified === true) {
    return 'You don’t have enough AI credits to start this request. Review your balance or request more credits in Billing.';
  }
  return 'I couldn’t refresh your account status right now. Try again, or open Billing to review it.';
}

function opening(emailProvided: boolean | null): string {
  if (emailProvided === null) return 'Add or verify your email';
  return emailProvided ? 'Verify your email' : 'Add and verify your email';
}
