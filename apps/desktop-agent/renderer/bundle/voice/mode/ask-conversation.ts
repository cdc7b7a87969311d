// Speaking with Ask about the page beside it. The conversation, its reviews and its history stay Ask's own.
import type { AskTask } from '../../../contracts/ask/session.ts';
import type { ApprovalEntry } from '../../../contracts/tasks/answers/chat-action-approval.ts';
import type { VoiceModePage } from '../../../contracts/voice/voice-mode.ts';
import { resultApprovalToken, resultNeedsApproval } from '../../../page/results/result-approval.ts';
import { voiceModeSpokenResult } from '../../../page/results/voice-result.ts';
import { endOfStep } from '../../../page/voice/beside-step.ts';
import { feature } from '../../core/registry.ts';
import { surfaceState } from '../../core/surface-state.ts';
import { userMessageIdFor } from '../../core/user-message-id.ts';
import type { createCaptureLayout } from './capture-layout.ts';
import {
  approvedStep,
  isDecided,
  requestVoiceApprovalDecision,
  voiceApprovalOutcome,
} from './spoken-approval.ts';
import type { VoicePanel } from './voice-mode.ts';

const COMPOSER = 'browser-assistant-form';

export function createAskConversation(
  page: VoiceModePage,
  panel: VoicePanel,
  layout: ReturnType<typeof createCaptureLayout>,
) {
  const { askSession: session, assistant, stores } = page;
  /** The view about whose page is spoken. */
  let ownView: string | undefined;
  let ownThread = '';
  let composer: HTMLElement | null = null;
  let isBusy = false;
  /** The panel floated before, and will again. */
  let wasFloating = false;

  const isOpenBesidePage = () =>
    stores.workspace.snapshot().selectedTabDocumentKind === 'web' &&
    stores.browser.isBrowserPanelVisible() &&
    assistant.isBrowserComposerOpen();

  /** Whether what is said now is said to Ask. */
  const isHere = () => ownView !== undefined && layout.anchor() === composer && isOpenBesidePage();

  function syncButton(): void {
    const isActive = ownView !== undefined;
    const label = isActive ? 'End voice conversation' : 'Ask by voice';
    const controls = surfaceState('browserAssistantPanel');
    controls.className('browser-assistant-voice-mode', 'is-active', isActive);
    controls.patch('browser-assistant-voice-mode', {
      'aria-pressed': String(isActive),
      'aria-label': label,
      title: label,
    });
    assistant.renderBrowserAssistantPanel();
  }

  function start(): void {
    // What is being said belongs to a conversation of its own.
    if (page.voiceInput.isActive()) panel.leave();
    // A floating panel has a page of its own, in which this one can't lie.
    feature('browserAssistantPanel').showDocked();
    ownView = session.viewId();
    syncButton();
    wasFloating = document.getElementById(COMPOSER) === null;
    // It comes home with the next frame.
    if (wasFloating) requestAnimationFrame(() => requestAnimationFrame(openOverComposer));
    else openOverComposer();
  }

  function openOverComposer(): void {
    if (ownView === undefined) return;
    composer = document.getElementById(COMPOSER);
    panel.open({ newSession: true, anchor: composer });
  }

  /** Whether the user has gone elsewhere. The agent may have led them to another tab. */
  function isLeft(): boolean {
    if (ownView === undefined) return false;
    const isOwn =
      session.viewId() === ownView || (ownThread !== '' && session.thread().threadId === ownThread);
    return !isOwn || !isOpenBesidePage();
  }

  /** Listens again, unless the user has left while the answer was spoken. */
  function resume(): void {
    if (ownView === undefined) return;
    if (isLeft() || panel.isSilent()) {
      panel.leave();
      return;
    }
    ownView = session.viewId();
    panel.open({ anchor: composer });
  }

  async function run(transcript: string): Promise<void> {
    if (isBusy) return;
    isBusy = true;
    try {
      await heed(transcript);
    } finally {
      isBusy = false;
    }
  }

  async function heed(transcript: string): Promise<void> {
    const viewId = session.viewId();
    const { task, messages, startedAt } = session.thread();
    const userMessageId = userMessageIdFor({ hasMessage: transcript.trim() !== '' });
    const isLatest = panel.generations.begin();
    panel.stopSpeech();
    panel.render('working', { command: transcript });
    const isCurrent = () => isLatest() && ownView !== undefined && session.viewId() === viewId;

    if (task?.result && resultApprovalToken(task.result)) {
      const isSameTask = () => isCurrent() && session.thread().task?.lastTurnId === task.lastTurnId;
      const question = { result: task.result, threadId: task.id, transcript, userMessageId };
      const reply = await requestVoiceApprovalDecision({ ...question, isCurrent: isSameTask });
      if (reply === 'stale') return;
      const { status, result: latest } = session.threads.get(viewId).task ?? task;
      if (reply === 'expired' && (status === 'working' || latest !== task.result)) {
        // Approved by a press, while the words for the same were still being written down.
        const result = await nextResult(viewId);
        if (result && isCurrent()) tell(result);
        return;
      }
      const approvalToken = resultApprovalToken(task.result);
      const isDecidedElsewhere = reply === 'expired' && isDecided(approvalToken);
      if (isDecidedElsewhere) {
        const step = approvedStep(approvalToken, () => page.turns.stopApprovedWork(task.id));
        await endOfStep(step, transcript);
        if (!isCurrent()) return;
      } else if (reply !== 'other') {
        const owner: ApprovalEntry = { task, messages: [...messages], viewId, startedAt };
        const approvals = feature('pageChatApproval');
        const published =
          reply === 'approve'
            ? await approvals.approvePendingAction(owner)
            : await approvals.publishApprovedExecution(owner, voiceApprovalOutcome(reply, task.result));
        const result = published ?? (await nextResult(viewId)) ?? task.result;
        if (isCurrent()) tell(result);
        return;
      }
    }
    assistant.setBrowserComposerOpen(true, { focus: false });
    const isAnswered = session.runAssistantTask(transcript, {
      ...(userMessageId && { userMessageId }),
      activePageContext: true,
      assistantPane: true,
      speakResult: true,
      onSpeechStart: () => panel.render('speaking'),
      onSpeechEnd: resume,
    });
    ownThread = session.threads.get(viewId).threadId;
    await isAnswered;
  }

  /** Waits for the result of the approved step. A command may have to run again, as a turn of its own. */
  async function nextResult(viewId: string): Promise<AskTask['result'] | undefined> {
    const task = () => session.threads.get(viewId).task;
    const { promise, resolve } = Promise.withResolvers<void>();
    const settle = () => task()?.status !== 'working' && resolve();
    const stop = session.threads.subscribe(settle);
    settle();
    await promise;
    stop();
    return task()?.result;
  }

  function tell(result: NonNullable<AskTask['result']>): void {
    const { display, speech } = voiceModeSpokenResult(result);
    panel.render(resultNeedsApproval(result) ? 'approval_required' : 'speaking', {
      message: display,
      result,
    });
    panel.speak(speech, resume);
  }

  return {
    isHere,
    isLeft,
    start,
    run,
    syncButton,
    isActive: () => ownView !== undefined,
    forget() {
      if (wasFloating) feature('browserAssistantPanel').showAsChosen();
      wasFloating = false;
      ownView = undefined;
      ownThread = '';
    },
  };
}
