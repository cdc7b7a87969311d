import type { AccountIdentity, BillingResultSources } from '../../../contracts/features/task-execution.ts';
import type { TaskResult } from '../../../contracts/features/task-turn.ts';

/** Finds out what an account without credits can do about it, before it is told so. */
export function createBillingResultResolver({
  isAskBillingResult,
  loadAccountIdentity,
  assistantTurnErrorMessage,
}: BillingResultSources): (result: TaskResult) => Promise<TaskResult> {
  return async (result) => {
    if (!isAskBillingResult(result)) return result;
    const account = await loadAccountIdentity().catch(() => null);
    const state = accountState(result, account);
    const verified = state?.verified ?? null;
    return {
      ...result,
      creditAccountVerified: verified,
      ...(verified === false && { creditEmailProvided: isEmailProvided(account) }),
      assistantMessage: assistantTurnErrorMessage({ status: 402 }, state),
    };
  };
}

function accountState(result: TaskResult, account: AccountIdentity | null): AccountIdentity | null {
  if (result.errorCode === 'EMAIL_VERIFICATION_REQUIRED') return { ...account, verified: false };
  if (!Object.hasOwn(result, 'creditAccountVerified')) return account;
  if (typeof result.creditAccountVerified !== 'boolean') return null;
  return { ...account, verified: result.creditAccountVerified };
}

function isEmailProvided(account: AccountIdentity | null): boolean | null {
  return account && Boolean(account.primaryEmail || account.candidateEmail);
}
