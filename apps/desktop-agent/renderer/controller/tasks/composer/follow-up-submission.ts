import { createEpoch } from '#shared/epoch.ts';
import { FILES_ONLY_MESSAGE, splitAtEnter } from '#shared/tasks/unsent-text.ts';
import type { PageLifetime } from '../../../contracts/core/page-lifetime.ts';
import type { ChatAttachment } from '../../../contracts/tasks/composer/chat-attachments.ts';
import { brandText } from '../../../page/utilities/brand-text.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { askNext, nextServerAddress } from '../follow-ups.ts';
import { hasPendingTurn } from '../pending-turn.ts';

const STARTING = 'The task is still starting. Try your follow-up when its conversation is ready.';
const GUIDED =
  'Attachments aren’t available for this guided step. Finish the step or start a new task to send files.';
const ANSWER_ABOVE = 'Answer above first. Your text stays here until then.';
const GONE = 'This task is no longer available. Reopen it before sending your follow-up.';

/** What was in the field at Enter, and goes along or is meant by it. */
interface Message {
  readonly taskId: string | null;
  readonly atEnter: string;
  readonly files: readonly ChatAttachment[];
  readonly automation: Awaited<ReturnType<PageParts['composer']['resolveWorkflowForSubmission']>>;
}

/** What is typed into the task on screen: sent, put behind the turn that runs, or the press that stops it. */
export function createFollowUpSubmission(page: PageParts) {
  const { task, tabs } = page.stores;
  const attachments = feature('chatAttachments');
  const composer = window.OrvanRenderer.surfaceState('taskComposer');
  const field = document.querySelector<HTMLTextAreaElement>('#command');

  const submissions = createEpoch();
  const forgetAnswered = () => attachments.snapshot().error === ANSWER_ABOVE && attachments.setError('');
  page.lifetime.add(feature('taskInput').subscribe(forgetAnswered));

  async function submitFollowUp(event: SubmitEvent): Promise<void> {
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
    const message = { taskId, atEnter, files, automation };
    // The answer to a question is what those in the line wait for.
    if (!taskId || hasPendingTurn(page, taskId) || page.followUps.waitsForAnswer(taskId)) void send(message);
    else void page.followUps.askAlone(taskId, async (isTaken) => !isOvertaken() && send(message, isTaken));
  }

  /** Settles with the turn, if it begins one. */
  async function send({ taskId, atEnter, files, automation }: Message, isLineTaken = false) {
    const isWorking = hasPendingTurn(page, taskId);
    if (taskId && isWorking && !tabs.session(taskId)) return attachments.setError(GONE);

    const { text, next } = splitAtEnter(field?.value ?? '', atEnter);
    if (!text && files.length === 0) return;
    if (taskId && feature('taskInput').canAnswer(taskId, text) === false)
      return attachments.setError(ANSWER_ABOVE);
    attachments.clear(files);
    composer.patch('command', { value: next });
    page.taskView.resizeFollowupComposer();
    page.turns.syncWorkspaceGenerationControl();
    if (automation && files.length === 0) return void page.workflows.launchSavedWorkflow(automation);

    const endpoint = files.length === 0 && nextServerAddress(page, text);
    if (endpoint) return void page.connections.beginMcpConnectionTask({ endpoint });

    if (!isWorking) composer.patch('command', { placeholder: brandText('Message {{BRAND_NAME}}…') });
    return askNext(page, text || FILES_ONLY_MESSAGE, { attachments: files }, isLineTaken);
  }

  /** A question of the task that only its own answer can settle. */
  function isGuidedStep(): boolean {
    const { currentExecution, currentTaskId } = task.snapshot();
    if (currentTaskId && feature('taskInput').describe(currentTaskId)) return true;
    return Boolean(currentExecution?.jobSearchState) || currentExecution?.action === 'personal_agent_builder';
  }

  return submitFollowUp;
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
