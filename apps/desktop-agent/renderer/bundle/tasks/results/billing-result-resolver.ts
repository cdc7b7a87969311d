import type { AccountIdentity, BillingResultSources } from '../../../contracts/tasks/task-execution.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { emailVerificationPrompt } from '../../../page/results/email-verification-prompt.ts';

/** Finds out what an account without credits can do about it, before it is told so. */
export function createBillingResultResolver({
  isAskBillingResult,
  loadAccountIdentity,
  assistantTurnErrorMessage,
}: BillingResultSources): (result: TaskResult) => Promise<TaskResult> {
  return async (result) => {
    if (!isAskBillingResult(result)) return result;
    const account = needsAccount(result) ? await loadAccountIdentity().catch(() => null) : null;
    const state = accountState(result, account);
    const verified = state?.verified ?? null;
    if (verified !== false) {
      const assistantMessage = assistantTurnErrorMessage({ status: 402 }, state);
      return { ...result, creditAccountVerified: verified, assistantMessage };
    }
    const { emailProvided, message } = emailVerificationPrompt(account);
    return {
      ...result,
      creditAccountVerified: false,
      creditEmailProvided: emailProvided,
      assistantMessage: message,
    };
  };
}

const asksForEmail = ({ errorCode }: TaskResult) => errorCode === 'EMAIL_VERIFICATION_REQUIRED';
/** Whether somebody has found out before, even if only that nothing can be found out. */
const isResolved = (result: TaskResult) => Object.hasOwn(result, 'creditAccountVerified');

function needsAccount(result: TaskResult): boolean {
  return asksForEmail(result) || !isResolved(result) || result.creditAccountVerified === false;
}

function accountState(result: TaskResult, account: AccountIdentity | null): AccountIdentity | null {
  if (asksForEmail(result)) return { ...account, verified: false };
  if (!isResolved(result)) return account;
  if (typeof result.creditAccountVerified !== 'boolean') return null;
  return { ...account, verified: result.creditAccountVerified };
}
