import type { ResultMessagesFeature } from '../../../contracts/features/result-features.ts';
import type { AccountIdentity } from '../../../contracts/features/task-execution.ts';
import type { TaskResult } from '../../../contracts/features/task-turn.ts';

const VERIFY =
  'to continue using AI. Your free allowance renews next month. You can keep browsing while you verify.';

export const resultMessages: ResultMessagesFeature = {
  init: () => ({
    resultMessage,
    finalMessage: resultMessage,
    userFacingAssistantMessage: (text) => text,
    normalizeUserFacingResult: (result) => result,
    resultAuthenticationService: (result) => String(result.execution?.loginService ?? ''),
    voiceModeSpokenResult: (result) => ({ display: resultMessage(result), speech: resultMessage(result) }),
  }),
  creditExhaustionMessage,
};

function resultMessage({ assistantMessage, message, error }: TaskResult): string {
  return assistantMessage || message || error || 'The task finished.';
}

function creditExhaustionMessage(account?: AccountIdentity | null): string {
  if (!account) {
    return 'I couldn’t refresh your account status right now. Try again, or open Billing to review it.';
  }
  if (account.verified !== false) {
    return 'You don’t have enough AI credits to start this request. Review your balance or request more credits in Billing.';
  }
  const isKnown = account.primaryEmail !== undefined || account.candidateEmail !== undefined;
  if (!isKnown) return `Add or verify your email ${VERIFY}`;
  const hasEmail = Boolean(account.primaryEmail || account.candidateEmail);
  return hasEmail ? `Verify your email ${VERIFY}` : `Add and verify your email ${VERIFY}`;
}
