import { membersOf, textOf } from '#shared/checks.ts';
import { actionFrom } from '#shared/turns/action-names.ts';

const TRY_AGAIN = /^\s*(please\W+)?((try|run|do)\s+((it|this|that)\s+)?again|retry|again)(\W+please)?\W*$/i;

interface AskedTask {
  readonly currentExecution: object | null;
  readonly currentTaskCommand: string;
}

/** The recorded automation that is to run again after a restart broke it off: the agent can't replay it. */
export function brokenOffReplay(task: AskedTask, message: string): string {
  const { action, state, workflowId } = membersOf(task.currentExecution);
  const isBrokenOff = actionFrom(action) === 'recorded_workflow_replay' && state === 'interrupted';
  // "Try again" under the answer asks the same once more.
  const isRetry = message === task.currentTaskCommand || TRY_AGAIN.test(message);
  return isBrokenOff && isRetry ? textOf(workflowId) : '';
}
