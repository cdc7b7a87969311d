// The voice overlay's page: it listens, asks or dictates, and shows what came of it. The panel and the shortcut's bar
// share one road from the microphone to the text.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { isOneOf } from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import { jsonText } from '#shared/contracts/routes.ts';
import { brokenOff } from '#shared/text/growing-markdown.ts';
import type { ProposalChange } from '#shared/turns/proposal.ts';
import { MICROPHONE_CHANNEL, type MicrophoneNews, NO_SPEECH } from '#shared/voice/contract.ts';
import type {
  ShortcutDictationMessage,
  VoiceMode,
  VoiceOverlayHost,
  VoiceOverlayState,
  VoiceScreenCapture,
} from '#shared/voice/overlay.ts';
import type { ApiRequest } from '../../../contracts/globals/api.ts';
import type { RecordingClock, VoiceCaptureGlobal } from '../../../contracts/voice/voice-capture.ts';
import { isMac } from '../../utilities/platform.ts';
import { plainAnswer } from '../plain-answer.ts';
import {
  clearResultControls,
  hideBar,
  labelPause,
  type Recovery,
  STOP_AND_ASK,
  showErrorInBar,
  showListeningBar,
  showPaused,
  showResultBar,
  showWorkingBar,
} from './bar.ts';
import { createVoiceCaptureAttempt, silenceLimits, type VoiceCaptureAttempt } from './capture.ts';
import { type Conversation, createConversation, type SpokenAnswer } from './conversation.ts';
import {
  type Aim,
  ASK_SHORTCUT,
  clearResult,
  labelRecord,
  noteOnAnswer,
  showListening,
  showProblem,
  showReady,
  showTranscript,
  showWorking,
  targetOf,
} from './panel.ts';
import { createSpeaker } from './speech.ts';
import { findSurfaces } from './surfaces.ts';

const TRANSCRIPTION_TIMEOUT_MS = 30_000;
const DICTATION_COMMAND_TIMEOUT_MS = 1500;
const SHORTEST_RECORDING = 1000;
const DISMISS_MS = { dictationError: 2200, error: 5000, spoken: 4000, unspoken: 8000, stopped: 1500 };
const WRITING = 'Writing response…';

const NO_TARGET = 'Select a text field';

type ShortcutStart = Extract<ShortcutDictationMessage, { readonly action: 'start' }>;

interface Recorded {
  readonly recording: Blob;
  readonly clock: RecordingClock | undefined;
  readonly recorder: VoiceCaptureAttempt['recorder'];
}

export interface OverlayPageParts {
  readonly document: Document;
  readonly host: VoiceOverlayHost;
  readonly capture: VoiceCaptureGlobal;
  readonly request: ApiRequest;
  readonly synthesis: SpeechSynthesis | undefined;
}

/** Gives what takes the host's messages. */
export function createVoiceOverlayPage(parts: OverlayPageParts) {
  const { host, capture, request } = parts;
  const view = findSurfaces(parts.document);
  const speaker = createSpeaker(parts.synthesis);
  const otherListeners = new BroadcastChannel(MICROPHONE_CHANNEL);
  const conversations = {
    open: createConversation(request, false),
    private: createConversation(request, true),
  };
  let conversation: Conversation = conversations.open;

  let aim: Aim = { mode: 'ask', targetName: '', canDictate: false };
  let activeCapture: VoiceCaptureAttempt | undefined;
  let latestResult: Pick<SpokenAnswer, 'needsInput' | 'approvalToken'> | undefined;
  /** What runs in the bar, if anything does. */
  let shortcut: VoiceMode | undefined;
  /** The bar shows an answer or an error. */
  let showsResult = false;
  /** An answer that comes for an older one is dropped. */
  let shortcutConversationId = 0;
  /** Stops the question that the bar has asked. */
  let asking: AbortController | undefined;
  let finishTimer: ReturnType<typeof setTimeout> | undefined;
  let resultTimer: ReturnType<typeof setTimeout> | undefined;
  let microphoneRecoveryPending = false;
  /** The panel shows a dictation that could not be inserted. */
  let insertionRecovery = false;
  /** What the bar has heard and could not have written down. It is kept until it is, or the person gives it up. */
  let unwritten: Recorded | undefined;

  const isRecording = () =>
    activeCapture?.recorder !== undefined && activeCapture.recorder.state !== 'inactive';
  const isCurrent = (attempt: VoiceCaptureAttempt) => attempt === activeCapture && !attempt.isCancelled;
  const report = (event: string, details: Readonly<Record<string, unknown>>) =>
    void host.reportDiagnostic(event, details).catch(() => {});

  // The panel

  function updateOverlayState(state: VoiceOverlayState): void {
    const targetName = state.targetName?.trim() || aim.targetName;
    aim = { ...aim, targetName, canDictate: state.canDictate };
    if (activeCapture || insertionRecovery || aim.mode === 'ask') return;
    if (state.expanded && !shortcut) setVoiceMode('ask');
    else renderReadyState();
  }

  function showPanel(isShown: boolean): void {
    view.mark('is-collapsed', !isShown);
    view.panel.hidden = !isShown;
  }

  async function setExpanded(expanded: boolean): Promise<void> {
    showPanel(expanded);
    const answer = await host.setExpanded(expanded).catch(() => undefined);
    if (answer && 'targetName' in answer) updateOverlayState(answer);
  }

  function setVoiceMode(mode: VoiceMode): void {
    insertionRecovery = false;
    stopSpeaking();
    aim = { ...aim, mode };
    resetResultForCapture();
    renderReadyState();
  }

  function resetResultForCapture(): void {
    host.setLayout('ready').catch(() => {});
    clearResult(view);
    latestResult = undefined;
  }

  function renderReadyState(): void {
    setMicrophoneRecovery(false);
    showReady(view, aim);
  }

  const restoreRecordAction = () => labelRecord(view, aim, latestResult);

  function dismissExpandedPanel(): void {
    dropRetry();
    stopSpeaking({ restore: false });
    if (activeCapture) {
      cancelCapture(activeCapture);
      renderReadyState();
    }
    view.unmark('is-listening', 'is-working', 'is-paused', 'has-result');
    void setExpanded(false);
  }

  async function pressRecord(): Promise<void> {
    if (microphoneRecoveryPending) await openMicrophoneSettings();
    else if (speaker.isSpeaking) stopSpeaking();
    else if (isRecording()) activeCapture?.finish();
    else await startListening();
  }

  function openTask(): void {
    stopSpeaking();
    if (conversation.threadId) void host.openTask(conversation.threadId);
  }

  // Speaking answers

  function speakAnswer({ text, language }: SpokenAnswer, ended = (_isSaid: boolean) => {}): boolean {
    const speaks = speaker.speak(text, language, (isSaid) => {
      showSpeaking(false);
      restoreRecordAction();
      ended(isSaid);
    });
    if (!speaks) return false;
    showSpeaking(true);
    view.label(view.record, { text: 'Stop audio', label: 'Stop speaking answer' });
    return true;
  }

  function showSpeaking(isSpeaking: boolean): void {
    view.mark('is-speaking', isSpeaking);
    view.barStopAudio.hidden = !(isSpeaking && showsResult);
  }

  function stopSpeaking({ restore = true } = {}): void {
    speaker.stop();
    showSpeaking(false);
    if (restore) restoreRecordAction();
  }

  // Listening

  async function startListening({ isShortcut = false } = {}): Promise<void> {
    insertionRecovery = false;
    dropRetry();
    setMicrophoneRecovery(false);
    report('start-listening', { ...aim, shortcut: isShortcut });
    stopSpeaking({ restore: false });
    const attempt = createVoiceCaptureAttempt(parts, aim.mode);
    // Whatever listened until now gives its microphone back first.
    activeCapture?.cancel();
    activeCapture = attempt;
    resetResultForCapture();
    if (aim.mode === 'dictate' && !aim.canDictate) {
      activeCapture = undefined;
      showError('Select a text field in another app, minimize this panel, and reopen it before dictating.', {
        label: NO_TARGET,
      });
      return;
    }
    tellOthers();
    try {
      await attempt.start((recording) => {
        const { clock, recorder } = attempt;
        void transcribeAndRun({ recording, clock, recorder }, attempt);
      });
      if (!isCurrent(attempt)) return;
      startSilenceDetection(attempt);
      showListening(view, aim);
    } catch (error) {
      report('recording-error', { name: nameOf(error), message: errorMessage(error) });
      attempt.release();
      if (!isCurrent(attempt)) return;
      activeCapture = undefined;
      showMicrophoneError(error);
    }
  }

  const tellOthers = () => otherListeners.postMessage('listens' satisfies MicrophoneNews);

  /**
   * Stops listening, because somebody speaks to a window now. Only what was dictated until then has a place to go to.
   */
  function fallSilent(): void {
    const attempt = activeCapture;
    if (attempt?.recorder?.state !== 'recording') return;
    if (aim.mode === 'dictate') attempt.finish();
    else {
      cancelCapture(attempt);
      renderReadyState();
    }
  }

  function startSilenceDetection(attempt: VoiceCaptureAttempt): void {
    attempt.listen({
      ...silenceLimits(aim.mode, shortcut === 'ask'),
      onNoSpeech() {
        if (aim.mode === 'dictate') {
          // A quiet microphone may have heard more than the detector.
          view.barStatus.textContent = 'Finishing…';
          attempt.finish();
        } else if (shortcut === 'ask') cancelShortcutDictation();
      },
      onSilence() {
        if (aim.mode === 'ask') view.sayInPanel('Thinking…', '');
        else view.sayInPanel('Adding your words…', 'Preparing your text.');
        if (shortcut === 'dictate') view.sayInBar('Finishing…', `Adding text in ${targetOf(aim)}`);
        if (shortcut === 'ask') view.sayInBar('Thinking…', '');
        attempt.finish();
      },
    });
  }

  function cancelCapture(attempt: VoiceCaptureAttempt): void {
    attempt.cancel();
    if (attempt !== activeCapture) return;
    activeCapture = undefined;
    view.unmark('is-listening', 'is-working', 'is-paused');
    view.barStatus.textContent = 'Listening';
    labelPause(view, false);
    if (shortcut) finishShortcutCapture();
  }

  // From the recording to the text, and what is done with it

  async function transcribeAndRun(recorded: Recorded, attempt: VoiceCaptureAttempt): Promise<void> {
    if (!isCurrent(attempt)) return;
    dropRetry();
    const { size: bytes, type } = recorded.recording;
    report('transcription-start', { bytes, type, mode: aim.mode });
    attempt.release();
    showWorking(view, aim);
    view.setFinish({ enabled: shortcut !== 'ask', busy: true });
    if (shortcut) showWorkingBar(view, shortcut);
    try {
      if (bytes < SHORTEST_RECORDING)
        throw new Error('The recording was too short. Speak for a moment, then try again.');
      const screen = aim.mode === 'ask' ? captureScreen() : undefined;
      const text = await transcribe(recorded, attempt).catch((error: unknown) => {
        const isWorthKeeping = shortcut !== undefined && errorCode(error) !== NO_SPEECH;
        if (isCurrent(attempt) && isWorthKeeping) unwritten = recorded;
        throw error;
      });
      if (!isCurrent(attempt)) return;
      showTranscript(view, text);
      if (aim.mode === 'dictate') await deliverDictation(text, attempt);
      else await runTask(text, screen);
    } catch (error) {
      if (isCurrent(attempt)) showCaptureFailure(error);
    } finally {
      settle(attempt);
    }
  }

  async function transcribe(
    { recording, clock, recorder }: Recorded,
    attempt: VoiceCaptureAttempt,
  ): Promise<string> {
    const { text } = await attempt.request(
      (signal) =>
        recorder && 'transcribe' in recorder
          ? recorder.transcribe({ signal })
          : capture.transcribe(recording, request, { signal, seconds: clock?.seconds() }),
      TRANSCRIPTION_TIMEOUT_MS,
      'Transcription is taking too long. Retry your recording.',
    );
    report('transcription-response', { ok: true, textLength: text.length });
    return text;
  }

  function settle(attempt: VoiceCaptureAttempt): void {
    if (attempt !== activeCapture) return;
    activeCapture = undefined;
    view.unmark('is-working');
    view.setFinish({ enabled: true, busy: false });
    view.record.disabled = aim.mode === 'dictate' && !aim.canDictate;
    if (!speaker.isSpeaking && !microphoneRecoveryPending) restoreRecordAction();
    if (shortcut === 'dictate' && finishTimer === undefined && !unwritten) finishShortcutCapture();
  }

  function showCaptureFailure(error: unknown): void {
    const message = errorMessage(error) || `${BRAND_NAME} could not run that voice task.`;
    report('voice-error', { name: nameOf(error), message });
    showError(message, {
      label: failureLabel(message),
      ...(unwritten && { recovery: 'retry_transcription' }),
    });
  }

  // Dictation

  async function deliverDictation(text: string, attempt: VoiceCaptureAttempt): Promise<void> {
    const isSending = await isOrderToSend(text, attempt, request);
    if (!isCurrent(attempt)) return;
    // What the host has begun can't be taken back.
    view.setFinish({ enabled: false, busy: true });
    const into = targetOf(aim, 'the previous app');
    view.sayInPanel(
      isSending ? 'Sending…' : 'Inserting text…',
      isSending ? `Sending from ${into}.` : `Adding it in ${into}.`,
    );
    if (shortcut === 'dictate') {
      const label = 'Inserting dictated text';
      view.label(view.finish, { text: isSending ? 'Sending…' : 'Inserting…', label, title: label });
    }
    const answer = await (isSending ? host.submitText() : host.insertText(text));
    if (answer.ok) {
      latestResult = { needsInput: false, approvalToken: '' };
      return;
    }
    insertionRecovery = true;
    if (shortcut) finishShortcutCapture({ hide: false });
    await setExpanded(true);
    const what = isSending ? 'send from the focused field' : 'insert the dictated text';
    throw new Error(answer.error || `${BRAND_NAME} could not ${what}.`);
  }

  // Questions

  const captureScreen = () => host.captureScreen().catch(() => undefined);

  async function runTask(
    text: string,
    capturing: Promise<VoiceScreenCapture | undefined> = captureScreen(),
  ): Promise<void> {
    const command = text.trim();
    const isShortcut = shortcut === 'ask';
    const id = shortcutConversationId;
    const isWanted = () => !isShortcut || id === shortcutConversationId;
    report('ask-command-handoff', { length: command.length, shortcut: isShortcut, mode: aim.mode });
    if (!command) throw new Error('I didn’t hear a request. Speak for a moment, then try again.');
    view.sayInPanel('Thinking…', '');
    if (isShortcut) view.barStatus.textContent = 'Thinking…';
    const screen = await capturing;
    if (!isWanted()) return;
    conversation = screen?.privateSession ? conversations.private : conversations.open;
    const attempt = activeCapture;
    const onWritten = (text: string) => {
      const written = plainAnswer(brokenOff(text));
      if (!written || !isWanted() || activeCapture !== attempt) return;
      if (isShortcut) view.sayInBar(WRITING, written);
      else showAnswerText(written);
    };
    const question = new AbortController();
    if (isShortcut) asking = question;
    const { signal } = question;
    const answer = await conversation.ask(command, screen, { isWanted, onWritten, signal });
    if (!answer) return;
    latestResult = answer;
    if (isShortcut) renderShortcutAnswer(answer);
    else renderAnswer(command, answer, screen);
  }

  function showAnswerText(text: string): void {
    const isFirst = view.answer.hidden;
    view.result.textContent = text;
    for (const part of [view.result, view.answer, view.exchange]) part.hidden = false;
    view.mark('has-result', true);
    if (isFirst) host.setLayout('result').catch(() => {});
  }

  function renderAnswer(command: string, answer: SpokenAnswer, screen: VoiceScreenCapture | undefined): void {
    showAnswerText(plainAnswer(answer.text));
    view.sayInPanel(command, noteOnAnswer(answer));
    view.status.title = command;
    view.screenAccess.hidden = !(
      screen?.ok === false &&
      screen.reason === 'screen_permission_required' &&
      screen.canOpenSettings
    );
    // A private question leaves nothing that could be opened.
    view.openTask.hidden = conversation.isPrivate;
    if (answer.needsInput || !speakAnswer(answer)) restoreRecordAction();
  }

  // Errors

  function showError(
    message: string,
    { label = 'Try again', recovery }: { readonly label?: string; readonly recovery?: Recovery } = {},
  ): void {
    console.error('[Voice] Voice overlay error:', message);
    stopSpeaking({ restore: false });
    activeCapture?.release();
    const needsSettings = recovery === 'microphone_settings';
    showProblem(view, aim, { label, message, needsSettings });
    setMicrophoneRecovery(needsSettings);
    view.mark('is-transcription-retry', recovery === 'retry_transcription');
    if (shortcut === 'ask' && recovery !== 'retry_transcription') {
      showResult(label, message, 'message');
      scheduleShortcutDismiss(DISMISS_MS.error);
    } else if (shortcut) {
      showErrorInBar(view, shortcut, { label, message, recovery });
      if (recovery) return;
      clearFinishTimer();
      finishTimer = setTimeout(finishShortcutCapture, DISMISS_MS.dictationError);
    }
  }

  function showMicrophoneError(error: unknown): void {
    const isRefused = ['NotAllowedError', 'SecurityError'].includes(nameOf(error));
    if (isRefused)
      showError(
        `Enable microphone access for ${BRAND_NAME} (or your browser for the local build), then press ${askAgainKey()} again.`,
        { label: 'Microphone blocked', recovery: 'microphone_settings' },
      );
    else
      showError(
        `The microphone is unavailable. Check that it is connected and not already in use, then press ${askAgainKey()} again.`,
        { label: 'Microphone unavailable' },
      );
  }

  const askAgainKey = () => (isMac() ? 'Fn Space' : ASK_SHORTCUT);

  function setMicrophoneRecovery(isPending: boolean): void {
    microphoneRecoveryPending = isPending;
    view.mark('is-microphone-recovery', isPending);
  }

  async function openMicrophoneSettings(): Promise<void> {
    await host.openMicrophoneSettings().catch(() => {});
    if (shortcut === 'dictate') finishShortcutCapture();
  }

  function dropRetry(): void {
    unwritten = undefined;
    view.unmark('is-transcription-retry');
  }

  // The shortcut's bar

  function handleShortcutDictation(message: ShortcutDictationMessage): void {
    const { mode = null, targetName: name = null } = message as Partial<ShortcutStart>;
    report('shortcut-received', { action: message.action, mode, targetName: name });
    if (message.action === 'start') startShortcut(message);
    else if (message.action === 'ask') switchShortcutToAsk();
    else if (message.action === 'stop') finishShortcutDictation();
    else cancelShortcutDictation();
  }

  function startShortcut(message: ShortcutStart): void {
    const isAsk = message.mode === 'ask';
    // What the panel still heard is not meant for this.
    activeCapture?.cancel();
    activeCapture = undefined;
    view.unmark('is-listening', 'is-working', 'is-paused');
    stopSpeaking();
    const targetName = message.targetName?.trim() ?? '';
    aim = { mode: isAsk ? 'ask' : 'dictate', targetName, canDictate: targetName !== '' };
    shortcut = aim.mode;
    if (isAsk) shortcutConversationId++;
    asking = undefined;
    clearFinishTimer();
    resetResultControls();
    takePlaceOfPanel({ isResult: false });
    showListeningBar(view, aim);
    view.setFinish({ enabled: true, busy: false });
    const command = message.command.trim();
    if (!isAsk && !aim.canDictate)
      showError('Select a text field in another app, then press Fn Space again.', { label: NO_TARGET });
    else if (isAsk && command) void runShortcutWakeCommand(command);
    else void startListening({ isShortcut: true });
  }

  function takePlaceOfPanel({ isResult }: { readonly isResult: boolean }): void {
    showsResult = isResult;
    showPanel(false);
  }

  /** What was said together with the wake phrase is asked at once. */
  async function runShortcutWakeCommand(command: string): Promise<void> {
    const id = shortcutConversationId;
    resetResultForCapture();
    showTranscript(view, command);
    view.mark('is-working', true);
    view.sayInBar('Thinking…', command);
    view.setFinish({ enabled: false, busy: true });
    try {
      await runTask(command);
    } catch (error) {
      if (id === shortcutConversationId)
        showError(errorMessage(error) || `${BRAND_NAME} could not run that voice task.`);
    }
    if (activeCapture) return;
    view.unmark('is-working');
    view.setFinish({ enabled: true, busy: false });
  }

  function toggleShortcutPause(): void {
    const attempt = activeCapture;
    if (!attempt?.recorder || !isRecording()) return;
    const isPausing = attempt.recorder.state === 'recording';
    attempt.setPaused(isPausing);
    if (!isPausing) tellOthers();
    if (isPausing) attempt.stopListening();
    else startSilenceDetection(attempt);
    showPaused(view, isPausing, aim);
  }

  /** Makes a question of the whole recording, with what was dictated before. */
  function switchShortcutToAsk(): void {
    const attempt = activeCapture;
    if (shortcut !== 'dictate' || !attempt || !isRecording()) return;
    if (attempt.recorder?.state === 'paused') {
      attempt.setPaused(false);
      startSilenceDetection(attempt);
    }
    shortcut = 'ask';
    shortcutConversationId++;
    clearFinishTimer();
    setVoiceMode('ask');
    takePlaceOfPanel({ isResult: false });
    view.unmark('is-paused');
    view.mark('is-listening', true);
    showListeningBar(view, aim);
    view.label(view.record, { text: 'Stop', label: STOP_AND_ASK });
  }

  function finishShortcutDictation(): void {
    if (unwritten) {
      const recorded = unwritten;
      activeCapture = createVoiceCaptureAttempt(parts, aim.mode, recorded.clock);
      void transcribeAndRun(recorded, activeCapture);
    } else if (microphoneRecoveryPending) void openMicrophoneSettings();
    else if (isRecording()) activeCapture?.finish();
    else if (shortcut || showsResult) cancelShortcutDictation();
  }

  function cancelShortcutDictation(): void {
    dropRetry();
    if (showsResult) {
      stopSpeaking({ restore: false });
      closeShortcutConversation();
      return;
    }
    asking?.abort();
    if (activeCapture) cancelCapture(activeCapture);
    else finishShortcutCapture();
  }

  function finishShortcutCapture({ hide = true } = {}): void {
    dropRetry();
    clearFinishTimer();
    setMicrophoneRecovery(false);
    view.setFinish({ enabled: true, busy: false });
    leaveBar({ hide });
  }

  function closeShortcutConversation(): void {
    view.barHelp.title = '';
    // The panel may have been opened since.
    leaveBar({ hide: view.panel.hidden !== false });
  }

  function leaveBar({ hide }: { readonly hide: boolean }): void {
    shortcutConversationId++;
    shortcut = undefined;
    showsResult = false;
    resetResultControls();
    hideBar(view);
    // The panel must not go on telling what the bar did.
    renderReadyState();
    host.finishShortcut({ hide }).catch(() => {});
  }

  function resetResultControls(): void {
    clearTimeout(resultTimer);
    clearResultControls(view);
  }

  function showResult(status: string, help: string, what: 'answer' | 'message'): void {
    shortcut = undefined;
    resetResultControls();
    takePlaceOfPanel({ isResult: true });
    showResultBar(view, status, help, what);
  }

  function renderShortcutAnswer(answer: SpokenAnswer): void {
    const { needsApproval, step } = answer;
    const isAsking = answer.needsInput || needsApproval;
    const spoken = step || plainAnswer(answer.text);
    showResult(isAsking ? 'Input needed' : 'Answer', spoken || 'The answer is ready.', 'answer');
    view.barOpenTask.hidden = conversation.isPrivate || isAsking;
    view.barReview.hidden = conversation.isPrivate || !isAsking;
    // A question whether a step may be done stays until somebody has seen it.
    const dismissAfter = (delay: number) => !needsApproval && scheduleShortcutDismiss(delay);
    // A machine without a voice says so only when it is to speak.
    const speaks = speakAnswer(answer, (isSaid) =>
      dismissAfter(isSaid ? DISMISS_MS.spoken : DISMISS_MS.unspoken),
    );
    if (!speaks) dismissAfter(DISMISS_MS.unspoken);
  }

  function scheduleShortcutDismiss(delay: number): void {
    clearTimeout(resultTimer);
    resultTimer = setTimeout(closeShortcutConversation, delay);
  }

  function clearFinishTimer(): void {
    clearTimeout(finishTimer);
    finishTimer = undefined;
  }

  function openShortcutTask(): void {
    stopSpeaking({ restore: false });
    closeShortcutConversation();
    if (conversation.threadId) void host.openTask(conversation.threadId);
  }

  /** The step that the bar asks about was decided in its task: the bar would only lie over it. */
  function followProposal(change: ProposalChange): void {
    const { approvalToken, state } = change;
    for (const one of Object.values(conversations)) one.followProposal(change);
    const isAsked = showsResult && approvalToken === latestResult?.approvalToken;
    if (isAsked && !isOneOf(state, ['waits', 'expired'])) cancelShortcutDictation();
  }

  function stopShortcutAnswer(): void {
    stopSpeaking({ restore: false });
    view.sayInBar('Stopped', '');
    scheduleShortcutDismiss(DISMISS_MS.stopped);
  }

  const presses: readonly (readonly [HTMLElement, () => unknown])[] = [
    [view.collapse, dismissExpandedPanel],
    [view.record, pressRecord],
    [view.openTask, openTask],
    [view.screenAccess, () => host.openScreenSettings()],
    [view.pause, toggleShortcutPause],
    [view.finish, finishShortcutDictation],
    [view.close, cancelShortcutDictation],
    [view.barOpenTask, openShortcutTask],
    [view.barReview, openShortcutTask],
    [view.barStopAudio, stopShortcutAnswer],
  ];
  for (const [control, press] of presses) control.addEventListener('click', () => void press());
  host.onState((state) => {
    // The panel takes the place of whatever ran in the bar.
    if (state.expanded && !state.shortcutActive && shortcut) {
      activeCapture?.cancel();
      activeCapture = undefined;
      view.unmark('is-listening', 'is-working');
      finishShortcutCapture({ hide: false });
    }
    updateOverlayState(state);
    showPanel(state.expanded);
  });
  host.onShortcutDictation(handleShortcutDictation);
  host.onProposalChanged(followProposal);
  // The bar lies above every window: whichever comes to the front, it stays in sight.
  otherListeners.onmessage = ({ data }: MessageEvent<MicrophoneNews>) => data === 'listens' && fallSilent();
  parts.document.defaultView?.addEventListener('pagehide', () => speaker.stop());
  setVoiceMode('ask');
  return handleShortcutDictation;
}

/** Whether dictated words are no text but an order to send. In doubt they are text. */
function isOrderToSend(
  transcript: string,
  attempt: VoiceCaptureAttempt,
  request: ApiRequest,
): Promise<boolean> {
  const ask = async (signal: AbortSignal) => {
    const response = await request('/api/voice/dictation-command', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: jsonText({ transcript }),
      signal,
    });
    const reply = await response.json();
    return response.ok && reply.ok && reply.action === 'submit';
  };
  return attempt
    .request(ask, DICTATION_COMMAND_TIMEOUT_MS, 'Dictation command check timed out.')
    .catch(() => false);
}

function failureLabel(message: string): string {
  if (/recording was too short/i.test(message)) return 'Speak a little longer';
  if (/could not hear|couldn’t hear/i.test(message)) return 'Couldn’t hear you';
  return /microphone/i.test(message) ? 'Allow microphone' : 'Dictation failed';
}

function nameOf(error: unknown): string {
  return error instanceof Error || error instanceof DOMException ? error.name : '';
}
