import { createEpoch } from '#shared/epoch.ts';
import { FILES_ONLY_MESSAGE, splitAtEnter } from '#shared/tasks/unsent-text.ts';
import type { PageLifetime } from '../../../contracts/core/page-lifetime.ts';
import { messagePlaceholder } from '../../../page/turns/message-placeholder.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { askNext, nextServerAddress } from '../follow-ups.ts';
import { hasPendingTurn } from '../pending-turn.ts';

const STARTING = 'The task is still starting. Try your follow-up when its conversation is ready.';
const GUIDED =
  'Attachments aren’t available for this guided step. Finish the step or start a new task to send files.';
const ANSWER_ABOVE = 'Answer above first. Your text stays here until then.';
const GONE = 'This task is no longer available. Reopen it before sending your follow-up.';

/** What is typed into the task on screen: sent, put behind the turn that runs, or the press that stops it. */
export function createFollowUpSubmission(page: PageParts) {
  const { task, taskTabs } = page.stores;
  const attachments = feature('chatAttachments');
  const composer = window.OrvanRenderer.surfaceState('taskComposer');
  const field = document.querySelector<HTMLTextAreaElement>('#command');

  const submissions = createEpoch();
  /** Settles when the message sent last is asked, or waits. The next one comes after it. */
  let leaving: Promise<void> | undefined;
  const forgetAnswered = () => attachments.snapshot().error === ANSWER_ABOVE && attachments.setError('');
  page.lifetime.add(feature('taskInput').subscribe(forgetAnswered));

  return async function submitFollowUp(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    // Whoever presses Enter again while a file is still being read means the same message.
    const isLatest = submissions.begin();
    const atEnter = field?.value ?? '';
    const { currentTaskId: taskId, sessionEpoch, preTaskLaunchLease } = task.snapshot();
    const isOvertaken = () => {
      const now = task.snapshot();
      return !isLatest() || now.currentTaskId !== taskId || now.sessionEpoch !== sessionEpoch;
    };
    if (!taskId && preTaskLaunchLease) return attachments.setError(STARTING);

    const resolving = attachments.resolve().catch(() => null);
    const automation = await page.composer.resolveWorkflowForSubmission(field);
    if (isOvertaken()) return;
    page.composer.closeComposerAutocomplete();
    if (page.voiceInput.isBusyFor(field)) return;
    page.voiceInput.stop({ discard: true });

    const hasAttachments = attachments.hasAttachments();
    if (!field?.value.trim() && !hasAttachments) {
      // Enter in an empty field never stops a turn; the button does.
      if (hasPendingTurn(page, taskId) && event.submitter?.id === 'followup-send') {
        page.turns.stopWorkspaceGeneration();
        // Whoever stops an answer mostly wants to ask otherwise.
        field?.focus();
      }
      return;
    }
    if (hasAttachments && isGuidedStep()) return attachments.setError(GUIDED);
    const files = await resolving;
    if (!files || isOvertaken()) return;
    const isWorking = hasPendingTurn(page, taskId);
    if (taskId && isWorking && !taskTabs.session(taskId)) return attachments.setError(GONE);

    const { text, next } = splitAtEnter(field?.value ?? '', atEnter);
    if (!text && files.length === 0) return;
    if (taskId && feature('taskInput').canAnswer(taskId, text) === false)
      return attachments.setError(ANSWER_ABOVE);
    const endpoint = files.length === 0 && nextServerAddress(page, text);
    const isLaunch = files.length === 0 && Boolean(automation || endpoint);
    // The answer to a question is what those in the line wait for.
    const isKnownToWait = !leaving && (isWorking || (taskId && page.followUps.waitsForAnswer(taskId)));
    const mayAsk = !taskId || isLaunch || isKnownToWait;
    const hasLeft = mayAsk ? () => {} : page.unsentText.leavingTask(taskId, text, files);
    attachments.clear(files);
    composer.patch('command', { value: next });
    page.taskView.resizeFollowupComposer();
    page.turns.syncWorkspaceGenerationControl();
    if (automation && isLaunch) return void page.workflows.launchSavedWorkflow(automation);
    if (endpoint) return page.connections.beginMcpConnectionTask({ endpoint });

    if (!isWorking) composer.patch('command', { placeholder: messagePlaceholder() });
    const message = text || FILES_ONLY_MESSAGE;
    if (mayAsk) return void askNext(page, message, { attachments: files });
    askInLine(taskId, async (isTaken) => {
      hasLeft();
      if (task.snapshot().currentTaskId === taskId)
        return askNext(page, message, { attachments: files }, isTaken);
      // The person has turned to another task since.
      page.followUps.enqueue(taskId, message, { attachments: files });
      return page.followUps.drain(taskId);
    });
  };

  function askInLine(taskId: string, ask: (isTaken: boolean) => Promise<unknown>): void {
    const { promise: hasBegun, resolve } = Promise.withResolvers<void>();
    const begin = (isTaken: boolean) => {
      // By then it is known to be at work.
      setTimeout(() => {
        if (leaving === hasBegun) leaving = undefined;
        resolve();
      });
      return ask(isTaken);
    };
    const before = leaving ?? Promise.resolve();
    leaving = hasBegun;
    void before.then(() => page.followUps.askAlone(taskId, begin));
  }

  /** Whether the task asks something that only its own answer can settle. */
  function isGuidedStep(): boolean {
    const { currentExecution, currentTaskId } = task.snapshot();
    if (currentTaskId && feature('taskInput').describe(currentTaskId)) return true;
    return Boolean(currentExecution?.jobSearchState) || currentExecution?.action === 'personal_agent_builder';
  }
}

/** Lets the styles know how much room the follow-up composer takes. */
export function observeFollowupComposerLayout(app: HTMLElement | null, lifetime: PageLifetime): void {
  const form = document.getElementById('command-form');
  if (!form || !app) return;
  const observer = new ResizeObserver(() => {
    const { height } = form.getBoundingClientRect();
    if (height > 0) app.style.setProperty('--task-composer-measured-height', `${height}px`);
  });
  lifetime.observe(observer, form);
}
