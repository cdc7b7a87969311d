import { BRAND_NAME } from '#shared/brand-config.ts';
import { isOneOf } from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import { createStoppedTaskResult, stoppedAnswer } from '#shared/tasks/stopped-result.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { executionFailure, isOutcomeUnknown } from '../../execution/failure.ts';

export interface FailedTurn {
  readonly result: AgentTurnResult;
  /** The caller is told the result itself, not the error behind it. */
  readonly isAnswer: boolean;
}

const LOST_TAB = ['BROWSER_TARGET_UNAVAILABLE', 'BROWSER_TARGET_CHANGED', 'BROWSER_TARGET_NOT_READY'];

/** What the conversation shows of a turn that ended in an error. */
export function failedTurn(error: unknown, signal: AbortSignal, written = ''): FailedTurn {
  if (isOneOf(errorCode(error), LOST_TAB)) return { result: lostTab(errorMessage(error)), isAnswer: true };
  if (isOutcomeUnknown(error)) return { result: executionFailure(error), isAnswer: true };
  if (errorCode(signal.reason) === 'AGENT_EXECUTION_STALLED') {
    return { result: executionFailure(signal.reason), isAnswer: true };
  }
  const result = signal.aborted
    ? createStoppedTaskResult({ message: stoppedAnswer(written) })
    : stoppedResponding();
  return { result, isAnswer: false };
}

function lostTab(message: string): AgentTurnResult {
  return {
    ok: false,
    status: 'needs_input',
    retryable: true,
    assistantMessage: message,
    execution: { ok: false, reason: 'browser_target_unavailable', retryable: true, needsUserInput: true },
  };
}

function stoppedResponding(): AgentTurnResult {
  return {
    ok: false,
    status: 'blocked',
    assistantMessage: `${BRAND_NAME} stopped responding before this task finished. Try it again.`,
  };
}
