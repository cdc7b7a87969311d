import { isRecord, membersOf, textOf } from '#shared/checks.ts';
import type { MessageAction } from '../../../contracts/tasks/conversation/conversation.ts';
import type { AccountIdentity } from '../../../contracts/tasks/task-execution.ts';
import type { TaskResult } from '../../../contracts/tasks/task-turn.ts';
import { creditExhaustionMessage } from '../../../page/results/email-verification-prompt.ts';

const PAYMENT_REQUIRED = 402;
const BILLING_CODE = 'ASK-BILLING-REQUIRED';
const RECONCILIATION_CODE = 'ASK-BILLING-RECONCILIATION';

const MENTIONS_BILLING = new RegExp(`\\b${BILLING_CODE}\\b`);
const EXHAUSTION =
  /insufficient\s+credits|not enough credits|credits?\s+(?:are|is)\s+(?:exhausted|depleted|unavailable)|credit balance/i;
const RECONCILIATION = new RegExp(
  `${RECONCILIATION_CODE}|still being reconciled|reconciling its credits`,
  'i',
);

const RECONCILING =
  'A previous paid task is still being reconciled. Please wait a moment and try again; your available balance was not discarded.';

/** Whether a task failed for want of credits, or of the e-mail address that credits need. */
export function isAskBillingResult(result: TaskResult): boolean {
  const { execution } = result;
  return (
    result.errorCode === 'EMAIL_VERIFICATION_REQUIRED' ||
    Number(result.status) === PAYMENT_REQUIRED ||
    execution?.supportCode === BILLING_CODE ||
    [result.assistantMessage, execution?.message, execution?.reason].some((text) =>
      MENTIONS_BILLING.test(textOf(text)),
    )
  );
}

/** What the user can do about it. */
export function creditRecoveryActions(result: TaskResult, currentCommand: string): readonly MessageAction[] {
  if (result.creditAccountVerified === false) {
    const label = result.creditEmailProvided === false ? 'Add email' : 'Verify email';
    return [{ label, action: 'verify_email', primary: true }];
  }
  const openBilling: MessageAction = { label: 'Open Billing', action: 'open_billing', primary: true };
  if (result.creditAccountVerified === true) return [openBilling];
  return [openBilling, { label: 'Try again', command: currentCommand }];
}

export function isCreditExhaustionError(error: unknown): boolean {
  return membersOf(error).status === PAYMENT_REQUIRED || EXHAUSTION.test(errorText(error));
}

export function isCreditReconciliationError(error: unknown): boolean {
  const { supportCode } = membersOf(membersOf(error).execution);
  return supportCode === RECONCILIATION_CODE || RECONCILIATION.test(errorText(error));
}

/** What a failed turn says. */
export function assistantTurnErrorMessage(error: unknown, account?: AccountIdentity | null): string {
  if (isCreditReconciliationError(error)) return RECONCILING;
  if (isCreditExhaustionError(error)) return creditExhaustionMessage(account);
  return errorText(error) || 'Orvanta could not run that task.';
}

function errorText(error: unknown): string {
  if (isRecord(error)) return textOf(error.message);
  return textOf(error);
}
