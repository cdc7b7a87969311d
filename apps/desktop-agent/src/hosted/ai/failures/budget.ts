import { BRAND_NAME } from '#shared/brand-config.ts';
import { errorCode, type FailureFacts, failureFacts } from '#shared/coded-error.ts';
import type { Reason } from '#shared/turns/reasons.ts';

/** What the user reads when an allowance for the AI is used up. */
export interface AIBudgetFailure {
  readonly reason: Reason;
  readonly supportCode: 'ASK-BUDGET-EXCEEDED';
  readonly status: 429;
  readonly retryAfterSeconds: number | null;
  readonly message: string;
}

const UNITS = [
  { seconds: 3600, name: 'hours' },
  { seconds: 60, name: 'minutes' },
  { seconds: 1, name: 'seconds' },
];

export function aiBudgetFailure(error?: unknown): AIBudgetFailure | null {
  switch (errorCode(error)) {
    case 'AI_SPEND_BUDGET_EXCEEDED':
      return describe('ai_spend_budget_exceeded', allowanceOfTask('AI spending'));
    case 'AI_RESEARCH_BUDGET_EXCEEDED':
      return describe('ai_research_budget_exceeded', allowanceOfTask('research search'));
    case 'ai_usage_budget_exceeded':
      return dailyAllowance(failureFacts(error));
    default:
      return null;
  }
}

function allowanceOfTask(what: string): string {
  return `'s ${what} allowance has been reached. Try a smaller request or try again later.`;
}

function dailyAllowance({ scope, retryAfterSeconds = 0 }: FailureFacts): AIBudgetFailure {
  const wait = retryAfterSeconds > 0 ? retryAfterSeconds : null;
  const whose = scope === 'capability' ? 'this AI capability in your organization' : 'your organization';
  const text = `'s daily AI usage allowance for ${whose} has been reached.${describeWait(wait)}`;
  return describe('ai_usage_budget_exceeded', text, wait);
}

function describeWait(seconds: number | null): string {
  if (seconds === null) return ' Try again after the usage window resets.';
  const unit = UNITS.find((candidate) => seconds >= candidate.seconds) ?? UNITS.at(-1)!;
  return ` Try again in about ${Math.ceil(seconds / unit.seconds)} ${unit.name}.`;
}

function describe(reason: Reason, text: string, retryAfterSeconds: number | null = null): AIBudgetFailure {
  return {
    reason,
    supportCode: 'ASK-BUDGET-EXCEEDED',
    status: 429,
    retryAfterSeconds,
    message: `${BRAND_NAME}${text}\n\nReference code: ASK-BUDGET-EXCEEDED`,
  };
}
