import { isRecord } from '#shared/checks.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { TaskResult } from '../../contracts/tasks/task-turn.ts';
import type { ChangeDraft, DictationEvents } from '../../contracts/voice/voice-input.ts';
import type { VoiceModeState } from '../../contracts/voice/voice-mode.ts';
import { resultApprovalToken } from '../../page/results/result-approval.ts';
import { voiceModeSpokenResult } from '../../page/results/voice-result.ts';
import { ownFilesInWords } from '../../page/utilities/own-files.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { askNext, createApproval } from '../tasks/contract.ts';

const LISTEN_ON = { continueConversation: true, keepPanelState: true, automatic: true };

/** Joins the buttons, keys and events of the page to the spoken conversation. */
export function offerVoiceMode(page: PageParts): void {
  const { lifetime } = page;
  const { task, workspace } = page.stores;
  const { surfaceState } = window.OrvanRenderer;
  const controls = surfaceState('voiceMode');
  const isOpen = () => controls.get('voice-mode-panel').hidden === false;

  /** The task beside whose reply field the microphone was opened: what is said there is its next message. */
  let besideTask: { readonly id: string; readonly draft: ChangeDraft | undefined } | undefined;
  const questions = createEpoch();

  /** Opens voice mode, and ends browsing by voice: two listeners would hear each other's answers. */
  const open = ({ currentTarget }: MouseEvent) => {
    page.autoBrowse.stop();
    const { form: anchor, id } = currentTarget as HTMLButtonElement;
    page.voiceMode.openVoiceMode({ newSession: true, anchor });
    const { currentTaskId } = task.snapshot();
    besideTask =
      id === 'followup-voice-mode' && currentTaskId
        ? { id: currentTaskId, draft: page.unsentText.draftOfTask() }
        : undefined;
  };
  const forgetTask = () => {
    if (besideTask && page.voiceMode.getVoiceModeState() === 'idle') besideTask = undefined;
  };
  lifetime.add(controls.subscribe('voice-mode-panel', forgetTask));

  const isBesideTask = () =>
    besideTask?.id === task.snapshot().currentTaskId && page.browser.selectedTaskStays();

  /** Whether the task has put a question to which its card or its turn wants the answer. */
  const waitsForAnswer = (taskId: string) =>
    Boolean(page.stores.taskTabs.session(taskId)?.inlineApproval) || feature('proposals').isWaiting(taskId);

  function heed(text: string): void {
    if (!besideTask) return void page.voiceMode.heed(text);
    const { id, draft } = besideTask;
    if (isBesideTask()) return void askTask(id, text, draft);
    page.voiceMode.endVoiceMode();
    keep(text, draft);
  }

  const keep = (text: string, draft: ChangeDraft | undefined) =>
    draft?.((written) => [written, text].filter(Boolean).join(' '));

  /** What the task on screen has answered last. */
  function latestResult(): TaskResult {
    const { currentExecution: execution } = task.snapshot();
    const answer = page.conversation.conversationMessages().findLast(({ role }) => role === 'assistant');
    return { ok: true, status: 'completed', assistantMessage: answer?.text ?? '', execution };
  }

  /** Approves the step that waits in the task on screen, as a press on its card does. */
  async function approve(approvalToken: string): Promise<TaskResult> {
    const permission = encodeURIComponent(JSON.stringify({ approvalToken }));
    const dataset = { permission, command: task.snapshot().currentTaskCommand };
    await createApproval(page, () => '')({ dataset, disabled: false, textContent: null });
    return latestResult();
  }

  /** Takes what was said as the answer to the task's step, if one waits. */
  async function answerStep(threadId: string, transcript: string): Promise<TaskResult | undefined> {
    const pending = latestResult();
    const token = resultApprovalToken(pending);
    if (!token || !feature('proposals').isWaiting(threadId)) return undefined;
    const question = { threadId, transcript, isCurrent: isBesideTask };
    return page.voiceMode.answerStep(pending, question, () => approve(token));
  }

  /** Reads the answer out, and listens again. */
  async function askTask(taskId: string, text: string, draft: ChangeDraft | undefined): Promise<void> {
    const { voiceMode } = page;
    const isLatest = questions.begin();
    const isStill = (state: VoiceModeState) => isLatest() && voiceMode.getVoiceModeState() === state;
    voiceMode.renderVoiceModeState('working', { command: text });
    const answered = await answerStep(taskId, text);
    if (!answered && task.snapshot().currentTaskId !== taskId) return void keep(text, draft);
    const result = answered ?? (await askNext(page, text));
    if (!isStill('working')) return;
    if (!isRecord(result) || !isBesideTask()) return voiceMode.endVoiceMode();
    const { display, speech } = voiceModeSpokenResult(result);
    const isForButton = !resultApprovalToken(result) && waitsForAnswer(taskId);
    voiceMode.renderVoiceModeState('speaking', { result });
    voiceMode.speakVoiceMode(isForButton ? ownFilesInWords(display) : speech, {
      onEnd() {
        if (!isStill('speaking')) return;
        if (isForButton || result.status === 'blocked') voiceMode.endVoiceMode();
        else voiceMode.startVoiceModeListening(LISTEN_ON);
      },
    });
  }

  /**
   * Ends voice mode when another task comes on screen. Its reply field would seem to be the one that listens.
   * What was said already is kept for its own.
   */
  function leaveTask(): void {
    const isOn = page.voiceMode.getVoiceModeState() !== 'idle';
    if (besideTask && !isBesideTask() && isOn) page.voiceMode.leaveVoiceMode();
  }

  /** The same for a conversation that began beside no task. */
  function leaveHome(): void {
    if (!besideTask && !page.voiceMode.getBrowserAssistantVoiceSessionActive()) page.voiceMode.stepAside();
  }

  /** Gives what is typed to the composer below the panel, which takes no keys: it is meant for it all the same. */
  function typeBelow(event: KeyboardEvent): void {
    const { key, defaultPrevented } = event;
    const target = event.target as HTMLElement;
    if (!isOpen() || defaultPrevented || !target.matches('body, #voice-mode-panel *')) return;
    const isShortcut = event.ctrlKey || event.metaKey || event.altKey;
    if (isShortcut && !event.getModifierState('AltGraph')) return;
    const isPress = key === ' ' && target.matches('button');
    if ((key.length === 1 || key === 'Dead') && !isPress) page.voiceMode.makeRoomForTyping();
  }

  const openBesidePage = () => {
    page.autoBrowse.stop();
    besideTask = undefined;
    page.voiceMode.toggleBrowserAssistantVoiceConversation();
  };

  /**
   * Stops the spoken answer. Beside a page that stands in the conversation, and only "Speaking" would be left
   * to see.
   */
  const stopAudio = () => {
    if (page.voiceMode.getVoiceModeState() === 'speaking') page.voiceMode.returnToPreviousChatFromVoiceMode();
    else page.voiceMode.stopVoiceModeSpeech();
  };

  const makeRoom = () => {
    leaveTask();
    page.voiceMode.makeRoomForPage();
  };

  for (const end of [
    surfaceState('taskStarter').on('start-voice-mode', 'click', (event) => {
      page.voiceEducation.markUsed();
      open(event);
    }),
    surfaceState('taskComposer').on('followup-voice-mode', 'click', open),
    surfaceState('assistantShell').on('assistant-dock-voice', 'click', open),
    surfaceState('browserAssistantPanel').on('browser-assistant-voice-mode', 'click', openBesidePage),
    controls.on('voice-mode-dock', 'click', () => page.voiceMode.handleVoiceModeDockClick()),
    controls.on('voice-mode-hide', 'click', () => page.voiceMode.hideVoiceMode()),
    controls.on('voice-mode-close', 'click', () => page.voiceMode.endVoiceMode()),
    controls.on('voice-mode-cancel', 'click', () => page.voiceMode.returnToPreviousChatFromVoiceMode()),
    controls.on('voice-mode-retry', 'click', () => page.voiceMode.askAgain()),
    controls.on('voice-mode-stop-audio', 'click', stopAudio),
    controls.on('voice-mode-open-task', 'click', () => page.voiceMode.openVoiceModeTask()),
    controls.on('voice-mode-form', 'submit', (event) => event.preventDefault()),
    window.orvanBrowser?.onOpenTask?.(() => isOpen() && page.voiceMode.leaveForTask()),
  ])
    if (end) lifetime.add(end);

  let { selectedTabId, selectedTabDocumentKind } = workspace.snapshot();
  lifetime.add(
    workspace.subscribe((now) => {
      if (now.selectedTabId === selectedTabId && now.selectedTabDocumentKind === selectedTabDocumentKind)
        return;
      ({ selectedTabId, selectedTabDocumentKind } = now);
      if (selectedTabDocumentKind === 'task') leaveHome();
      // Only then is it known whether Ask stands beside the page.
      if (isOpen()) requestAnimationFrame(makeRoom);
    }),
  );
  lifetime.add(
    task.subscribe(() => {
      if (besideTask && besideTask.id !== task.snapshot().currentTaskId) leaveTask();
    }),
  );

  lifetime.listen(document, 'voice-transcript-ready' as 'input', (event) => {
    if ((event.target as HTMLElement).id !== 'voice-mode-command') return;
    const { text } = (event as unknown as DictationEvents['voice-transcript-ready']).detail;
    if (text.trim()) heed(text.trim());
  });
  lifetime.listen(document, 'keydown', typeBelow);
  lifetime.listen(window, 'resize', () => isOpen() && page.voiceMode.positionVoiceModeCapturePanel());
  // What opens above the panel has taken the key by then; what lies below it must not hear of it.
  lifetime.listen(document, 'keydown', (event) => {
    if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing || !isOpen()) return;
    if (page.voiceMode.isVoiceModeCapture()) page.voiceMode.returnToPreviousChatFromVoiceMode();
    else page.voiceMode.hideVoiceMode();
    event.preventDefault();
  });
}
