import { membersOf, textOf } from '#shared/checks.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import { runToTryAgain } from '#shared/workflows/run.ts';

const TRY_AGAIN = /^\s*(please\W+)?((try|run|do)\s+((it|this|that)\s+)?again|retry|again)(\W+please)?\W*$/i;

interface AskedTask {
  readonly currentExecution: object | null;
  readonly currentTaskCommand: string;
}

export interface AutomationAgain {
  /** A run that failed, with what it was given. */
  readonly runId: string;
  /** A recorded automation that failed, or that a restart broke off. */
  readonly workflowId: string;
}

/** What "try again" is about when the agent can't do it: the automation that the task has just ended with. */
export function automationAgain(task: AskedTask, message: string): AutomationAgain {
  const { action, state, ok, retryable, needsUserInput, workflowId } = membersOf(task.currentExecution);
  const isAskedAgain = TRY_AGAIN.test(message);
  const isReplay = actionFrom(action) === 'recorded_workflow_replay';
  const hasStopped = state === 'interrupted' || (ok === false && retryable !== false && !needsUserInput);
  // "Try again" under the answer asks the same once more.
  const isRetry = message === task.currentTaskCommand || isAskedAgain;
  return {
    runId: isAskedAgain ? runToTryAgain(task.currentExecution) : '',
    workflowId: isReplay && hasStopped && isRetry ? textOf(workflowId) : '',
  };
}
