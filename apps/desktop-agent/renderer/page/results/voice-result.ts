import { membersOf } from '#shared/checks.ts';
import type { ResultMessages } from '../../contracts/tasks/answers/result-features.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import { brandText } from '../utilities/brand-text.ts';
import { plainAnswer, speechTextForAnswer } from '../voice/plain-answer.ts';
import { subjectOf } from './approval-preview.ts';
import { resultMessage } from './final-message.ts';
import { isOutcomeUnknown } from './outcome-unknown.ts';
import { resultApprovalToken, resultNeedsApproval } from './result-approval.ts';
import { isRevenueAction, parseChartmogulCustomers, voiceModeChartmogulData } from './revenue-models.ts';
import { userFacingAssistantMessage } from './sign-in-diagnostic.ts';

type SpokenResult = ReturnType<ResultMessages['voiceModeSpokenResult']>;

const MOST_CHARACTERS = 420;
const UNSAFE_CONTROL = /sandbox blocked an unsafe (?:click|field) selector:/i;

/** Results as voice mode shows and speaks them. */
export function voiceModeSpokenResult(result: TaskResult): SpokenResult {
  if (resultNeedsApproval(result)) return approvalRequest(result);
  if (result.status === 'needs_input') {
    const display = result.assistantMessage || 'What would you like to add?';
    return { display, speech: compactVoiceModeText(display) };
  }
  const isRevenue = isRevenueAction(result.execution?.action);
  return (isRevenue && revenue(result.execution)) || outcome(result, resultMessage(result));
}

/** What can be said in a breath: no marks, no addresses, no more than a few sentences. */
export function compactVoiceModeText(value: unknown): string {
  const plain = speechTextForAnswer(answerText(value));
  return plain.length > MOST_CHARACTERS ? `${plain.slice(0, MOST_CHARACTERS - 3).trim()}…` : plain;
}

function answerText(value: unknown): string {
  const text = userFacingAssistantMessage(value || 'The task finished.');
  if (!UNSAFE_CONTROL.test(text)) return text;
  return brandText(
    '{{BRAND_NAME}} could not safely identify the next page control. Nothing was changed. Open the task to try again.',
  );
}

function approvalRequest(result: TaskResult): SpokenResult {
  const display = result.assistantMessage || 'Please review and approve the proposed action.';
  const instruction = resultApprovalToken(result)
    ? 'Say yes, approve to proceed, or say cancel.'
    : 'Open the task to review and approve it.';
  const question = [stepInWords(result), compactVoiceModeText(display)].filter(Boolean).join(' ');
  return { display, speech: `I need your approval. ${question} ${instruction}` };
}

/**
 * What a "yes" would do, where and to whom, for somebody who does not look: the rest of the question may be the AI's own
 * words. On this computer it is the application that asks.
 */
function stepInWords({ execution }: TaskResult): string {
  const permission = membersOf<unknown>(execution?.permission);
  const subject = subjectOf(permission);
  if (!subject || permission.domain === 'local') return '';
  const people = subject.toWhom.join(', ');
  const step = [subject.what, subject.where, people && `to ${people}`].filter(Boolean).join(', ');
  return `${compactVoiceModeText(step)}.`;
}

function outcome({ ok, status, execution }: TaskResult, message: string): SpokenResult {
  const written = answerText(message);
  const display = plainAnswer(written);
  if (ok || status === 'completed') return { display, speech: compactVoiceModeText(message), written };
  // Told as a failure, it would be asked for a second time.
  if (execution && isOutcomeUnknown(execution)) return { display, speech: compactVoiceModeText(message) };
  return { display, speech: 'I couldn’t complete that task. Open it to review what happened.' };
}

function revenue(execution: TaskResult['execution']): SpokenResult | null {
  const metrics = voiceModeChartmogulData(execution);
  const customers = metrics.customersOnly ? parseChartmogulCustomers(metrics.customerList) : [];
  if (customers.length > 0) {
    const names = customers.map(({ name }) => name).join(', ');
    return { display: `Latest customers: ${names}`, speech: `The latest customers are ${names}.` };
  }
  const phrases = [
    metrics.mrr && `MRR is ${metrics.mrr}`,
    metrics.paidSubscribers && `${metrics.paidSubscribers} paid subscribers`,
    metrics.newRevenue && `new revenue is ${metrics.newRevenue}`,
    metrics.netMovement && `net MRR movement is ${metrics.netMovement}`,
    metrics.newCustomers && `${metrics.newCustomers} new customers`,
  ].filter(Boolean);
  return phrases.length > 0 ? { display: phrases.join(' · '), speech: `${phrases.join('. ')}.` } : null;
}
