// Tells what has become of a recording.

import { isFinalRecordedAction, usesControl } from '#shared/catalog/recorded-control.ts';
import { isOneOf } from '#shared/checks.ts';
import { isOnlyBegun } from '#shared/tasks/only-begun.ts';
import type { RecordedReplayResult, RecordedStep, WorkflowRecording } from '#shared/workflows/recording.ts';
import type { MessageAction } from '../../../contracts/tasks/conversation/conversation.ts';
import type { TaskOutput } from '../../../contracts/tasks/conversation/task-output.ts';
import type { ReplayReply } from '../../../contracts/workflows/operations.ts';
import { VIEW_AUTOMATIONS } from '../../../page/results/recovery-actions.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import type { PendingRecording } from './recording-state.ts';

const MAY_BE_REPEATED =
  ' The test has repeated your steps, so what you added may be there twice: check it before you send anything.';

/** Tells that an automation was saved and tested, and whether it was submitted for everyone. */
export function announceOutcome(
  page: PageParts,
  pending: PendingRecording,
  replay: RecordedReplayResult & ReplayReply,
  output: TaskOutput | null,
): void {
  // The task that was there to be taught is done. Any other keeps its own result.
  if (output?.isAlive() && isOnlyBegun(page.stores.taskTabs.get(output.taskId)?.snapshot?.result))
    page.outputs.commitResult(output, replay.taskResult);
  else tell(output, replay.taskResult.assistantMessage ?? replay.answer);

  tellOfSaved(output, pending, mayAdd(pending.recording) ? MAY_BE_REPEATED : '');
  const state = replay.completed ? 'Automation verified' : 'Partly verified';
  output?.commitVisible(() => page.taskView.setTaskState(state, 'is-ready'));

  if (replay.workflowSubmission) tell(output, submissionText(replay.workflowSubmission));
}

/**
 * Whether the test may have added something a second time. It loads the page anew, so what only stands in fields is there
 * once, and it stops before what sends a form.
 */
function mayAdd({ steps }: WorkflowRecording): boolean {
  const sending = steps.findIndex(isFinalRecordedAction);
  const repeated = sending < 0 ? steps : steps.slice(0, sending);
  // What stands in the address to which it led was only looked for.
  const lookedFor = steps.flatMap(({ url = '' }) => [...(URL.parse(url)?.searchParams.values() ?? [])]);
  const filledIn = repeated.findIndex(
    ({ action, value = '' }) => isOneOf(action, ['fill', 'select', 'check']) && !lookedFor.includes(value),
  );
  const takenUp = filledIn < 0 ? -1 : repeated.findLastIndex(takesUp);
  return takenUp > filledIn || repeated.some(({ action }) => action === 'drag');
}

/** Whether a step may make an entry of what was filled in, as Enter in a list does. Most controls of a form only help to fill it in. */
function takesUp({ action, key, nextLine, role, control }: RecordedStep): boolean {
  if (control?.formMethod && !control.submit) return false;
  return action === 'press' ? usesControl(key) && !nextLine : action === 'click' && role === 'button';
}

export function tellOfSaved(
  output: TaskOutput | null,
  { workflowName }: PendingRecording,
  addition = '',
): void {
  const text = `Saved “${workflowName}” to Automations. You can run or manage it there.${addition}`;
  tell(output, text, [VIEW_AUTOMATIONS]);
}

function submissionText(submission: NonNullable<RecordedReplayResult['workflowSubmission']>): string {
  if (submission.submitted)
    return "Submitted for admin review. It will appear in everyone's automation library only after approval.";
  const why = submission.reason.replace(/\.$/, '') || 'the backend did not accept it';
  return `The workflow was verified locally, but submission failed: ${why}.`;
}

/** Tells the user something in the task's conversation. A page that no task owns has none: there it is a toast. */
export function tell(output: TaskOutput | null, text: string, actions?: readonly MessageAction[]): void {
  if (!output?.append('assistant', text, actions)) feature('toast').show(text);
}
