// Tells what has become of a recording.

import { isFinalRecordedAction } from '#shared/catalog/recorded-control.ts';
import { isOneOf } from '#shared/checks.ts';
import { isOnlyBegun } from '#shared/tasks/only-begun.ts';
import type { RecordedReplayResult, WorkflowRecording } from '#shared/workflows/recording.ts';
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

/** Whether something was filled in or sent. What stands in the address to which it led was only looked for. */
function mayAdd({ steps }: WorkflowRecording): boolean {
  const lookedFor = steps.flatMap(({ url = '' }) => [...(URL.parse(url)?.searchParams.values() ?? [])]);
  return steps.some(
    (step) =>
      isFinalRecordedAction(step) ||
      (isOneOf(step.action, ['fill', 'select', 'check', 'drag']) && !lookedFor.includes(step.value ?? '')),
  );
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
