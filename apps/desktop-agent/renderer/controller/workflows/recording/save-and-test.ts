// The way of a recording into the library: named, judged, saved, and replayed once as a test.
import { parseWebUrl, plainHostname } from '#shared/web/web-url.ts';
import type { WorkflowFields } from '#shared/workflows/contract.ts';
import { publishingQuestion } from '#shared/workflows/publishing-question.ts';
import type { DialogOwner } from '../../../contracts/core/orvan-dialog.ts';
import type { ReplayReply } from '../../../contracts/workflows/operations.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import type { PendingRecording } from './recording-state.ts';
import { replayRecordedWorkflow, workflowRecordingRequestError } from './replaying.ts';

export async function validateRecording(
  body: WorkflowFields,
  signal: AbortSignal,
  fallback: string,
): Promise<{ readonly replaces?: string }> {
  const response = await window.OrvanApi.request('/api/workflows/validate-recording', {
    method: 'POST',
    body,
    signal,
  });
  const reply = await response.json();
  signal.throwIfAborted();
  if (!reply.ok) throw workflowRecordingRequestError(reply, fallback);
  return reply.validation;
}

/**
 * Does what is still to be done for the recording, and notes each result on it. Null when it is given no name. Tells
 * when nothing more is asked and the test begins.
 */
export async function saveAndTestPendingRecording(
  { dialogs }: Pick<PageParts, 'dialogs'>,
  pending: PendingRecording,
  owner: DialogOwner,
  signal: AbortSignal,
  testBegins: () => void,
): Promise<ReplayReply | null> {
  if (!pending.workflowName) {
    const { confirmed, value } = await dialogs.openOrvanDialog({
      owner,
      title: 'Name this automation',
      detail: 'Choose a short, recognizable name.',
      inputLabel: 'Automation name',
      inputPlaceholder: 'Enter an automation name',
      inputRequired: true,
      confirmLabel: 'Save & test',
    });
    signal.throwIfAborted();
    if (!confirmed || !value.trim()) return null;
    pending.workflowName = value.trim();
  }
  pending.savedWorkflowId ??= await save(dialogs, pending, owner, signal);
  if (!pending.savedWorkflowId) {
    pending.workflowName = undefined;
    return saveAndTestPendingRecording({ dialogs }, pending, owner, signal, testBegins);
  }

  pending.submitForReview ??= await dialogs.confirmOrvanAction({
    owner,
    title: 'Submit after verification?',
    ...publishingQuestion(pending.recording),
    comesUnasked: true,
    confirmLabel: 'Verify and submit',
    cancelLabel: 'Keep local',
  });
  signal.throwIfAborted();
  testBegins();
  feature('browserExecutionStatus').setRecordingText(
    'Testing recorded automation',
    'Replaying the captured steps, adapting to the live page, and verifying the result…',
  );
  return replayRecordedWorkflow(pending.savedWorkflowId, {
    submitForReview: pending.submitForReview,
    startsAnew: true,
    pageId: owner.browserViewId,
    signal,
  });
}

/** The id under which it is saved. None when that would replace another automation, which the user wants to keep. */
async function save(
  dialogs: PageParts['dialogs'],
  pending: PendingRecording,
  owner: DialogOwner,
  signal: AbortSignal,
): Promise<string | undefined> {
  const { recording, workflowName: name } = pending;
  const start = parseWebUrl(recording.startUrl);
  const body = { name, command: name, domain: start ? plainHostname(start) : 'local', recording };
  const fallback = 'The automation could not be verified before saving.';
  const { replaces } = await validateRecording(body, signal, fallback);
  const mayReplace =
    !replaces ||
    // By a save whose answer was lost, it may be this very one.
    pending.mayBeSaved ||
    (await dialogs.confirmOrvanAction({
      owner,
      title: `Replace “${replaces}”?`,
      detail:
        'You already have an automation of this name for this site. If you replace it, its steps are gone.',
      comesUnasked: true,
      confirmLabel: 'Replace',
      cancelLabel: 'Use another name',
    }));
  signal.throwIfAborted();
  if (!mayReplace) return undefined;

  pending.mayBeSaved = true;
  const response = await window.OrvanApi.request('/api/workflows', { method: 'POST', body, signal });
  const reply = await response.json();
  signal.throwIfAborted();
  if (reply.ok) return reply.workflow.id;
  pending.mayBeSaved = false;
  throw workflowRecordingRequestError(reply, 'Could not save the recorded automation.');
}
