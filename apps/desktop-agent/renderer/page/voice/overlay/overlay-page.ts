// The voice overlay's page: it listens, asks or dictates, and shows what came of it. The panel and the shortcut's bar
// share one road from the microphone to the text.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { isOneOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { jsonText } from '#shared/contracts/routes.ts';
import { brokenOff } from '#shared/text/growing-markdown.ts';
import type { ProposalChange } from '#shared/turns/proposal.ts';
import type {
  ShortcutDictationMessage,
  VoiceMode,
  VoiceOverlayHost,
  VoiceOverlayState,
  VoiceScreenCapture,
} from '#shared/voice/overlay.ts';
import type { ApiRequest } from '../../../contracts/globals/api.ts';
import type { VoiceCaptureGlobal } from '../../../contracts/voice/voice-capture.ts';
import { isMac } from '../../utilities/platform.ts';
import { plainAnswer } from '../plain-answer.ts';
import { createAnswers } from './answers.ts';
import { createShortcutBar, type Recovery, STOP_AND_ASK, showErrorInBar } from './bar.ts';
import type { VoiceCaptureAttempt } from './capture.ts';
import { type Conversation, createConversation } from './conversation.ts';
import { captureScreen, createListening, nameOf } from './listening.ts';
import {
  type Aim,
  ASK_SHORTCUT,
  showPanel,
  showProblem,
  showReady,
  showTranscript,
  targetOf,
} from './panel.ts';
import { findSurfaces } from './surfaces.ts';

/**
 * The send-or-text check gets this long. When it runs out, isOrderToSend answers false and the
 * words are inserted as text, so a slow server delays dictation by about 1.5 seconds at most.
 */
const DICTATION_COMMAND_TIMEOUT_MS = 1500;
/** How long the bar shows an error. */
const DISMISS_MS = { dictation: 2200, question: 5000 };
const WRITING = 'Writing response…';
const NO_TARGET = 'Select a text field';

/**
 * The one message kind that startShortcut accepts; it reads the mode, the target's name and a
 * command from it.
 */
type ShortcutStart = Extract<ShortcutDictationMessage, { readonly action: 'start' }>;

export interface OverlayPageParts {
  readonly document: Document;
  readonly host: VoiceOverlayHost;
  readonly capture: VoiceCaptureGlobal;
  readonly request: ApiRequest;
  readonly synthesis: SpeechSynthesis | undefined;
}

/** Gives what takes the host's messages. */
export function createVoiceOverlayPage(parts: OverlayPageParts) {
  const { host, capture, request, synthesis } = parts;
  const view = findSurfaces(parts.document);
  // Two separate threads, kept for the page's lifetime. runTask picks one for each question by
  // whether the captured screen is a private session, so private questions never continue the open
  // thread.
  const conversations = {
    open: createConversation(request, false),
    private: createConversation(request, true),
  };
  let conversation: Conversation = conversations.open;
  // Replaced as a whole, never changed in place. The answers and the listening get it through a
  // function, so they see the current aim rather than the one from the page's start.
  let aim: Aim = { mode: 'ask', targetName: '', canDictate: false };
  /** Stops the question that the bar has asked. */
  let asking: AbortController | undefined;
  /** The record button leads to the settings of the microphone. */
  let microphoneRecoveryPending = false;
  /** The panel shows a dictation that could not be inserted. */
  let insertionRecovery = false;

  const bar = createShortcutBar(view);
  const answers = createAnswers({ view, bar, host, synthesis, aim: () => aim, closeResult });
  const listening = createListening({
    view,
    bar,
    host,
    capture,
    request,
    aim: () => aim,
    report,
    // The mode is read when the text arrives, not when the recording began. This lets
    // switchShortcutToAsk turn a running dictation into a question.
    use: (text, attempt, screen) =>
      aim.mode === 'dictate' ? deliverDictation(text, attempt) : runTask(text, screen),
    failed: showCaptureFailure,
    microphoneFailed: showMicrophoneError,
    nothingAsked: cancelShortcut,
    othersListen: fallSilent,
    settled: rest,
  });

  function report(event: string, details: Readonly<Record<string, unknown>>): void {
    // A report that fails is dropped, so that diagnostics can't disturb the voice task.
    host.reportDiagnostic(event, details).catch(() => {});
  }

  // The panel

  function updateOverlayState(state: VoiceOverlayState): void {
    // A state without a name, or with a blank one, keeps the last known name, while canDictate is
    // taken over every time.
    const targetName = state.targetName?.trim() || aim.targetName;
    aim = { ...aim, targetName, canDictate: state.canDictate };
    // The aim is up to date by now, but the panel's words stay while a recording, a failed
    // insertion or the ask mode owns them.
    if (listening.attempt || insertionRecovery || aim.mode === 'ask') return;
    // An opened panel without a running bar starts over with questions; a dictation in the bar
    // keeps its mode and only gets the new target's name.
    if (state.expanded && !bar.mode) setVoiceMode('ask');
    else renderReadyState();
  }

  async function setExpanded(expanded: boolean): Promise<void> {
    // The panel changes at once, without waiting for the host. A failed call leaves it so, and
    // only an answer that carries a target name is taken as a new state.
    showPanel(view, expanded);
    const answer = await host.setExpanded(expanded).catch(() => undefined);
    if (answer && 'targetName' in answer) updateOverlayState(answer);
  }

  // The aim has to change before renderReadyState, which words the panel and its button by the new
  // mode. Any earlier result and speech are dropped.
  function setVoiceMode(mode: VoiceMode): void {
    insertionRecovery = false;
    answers.stopSpeaking();
    aim = { ...aim, mode };
    answers.clear();
    renderReadyState();
  }

  function renderReadyState(): void {
    // Cleared together with the new label; otherwise a button that says it starts listening would
    // still open the settings.
    setMicrophoneRecovery(false);
    showReady(view, aim);
  }

  function dismissExpandedPanel(): void {
    listening.forgetUnwritten();
    answers.stopSpeaking({ restore: false });
    // cancelListening shows the ready state only by way of a running bar, so it is shown here
    // again for a recording that the panel began.
    if (listening.attempt) {
      cancelListening();
      renderReadyState();
    }
    view.unmark('is-listening', 'is-working', 'is-paused', 'has-result');
    void setExpanded(false);
  }

  async function pressRecord(): Promise<void> {
    // One button with four meanings, and the first that applies wins: open the settings, silence
    // the answer, end the recording, or begin one. While an answer is spoken, a press therefore
    // only silences it.
    if (microphoneRecoveryPending) await openMicrophoneSettings();
    else if (answers.isSpeaking) answers.stopSpeaking();
    else if (listening.isRecording()) listening.attempt?.finish();
    else await startListening();
  }

  function openTask(): void {
    answers.stopSpeaking();
    // No task exists before the conversation has a thread, and then the press only stops the
    // speech.
    if (conversation.threadId) void host.openTask(conversation.threadId);
  }

  // Listening

  async function startListening({ isShortcut = false } = {}): Promise<void> {
    // Leftovers of the last round go first: the failed insertion, the words not yet transcribed,
    // the way to the settings, the spoken answer and the shown result.
    insertionRecovery = false;
    listening.forgetUnwritten();
    setMicrophoneRecovery(false);
    report('start-listening', { ...aim, shortcut: isShortcut });
    answers.stopSpeaking({ restore: false });
    answers.clear();
    // A question needs no target. A dictation without a text field is refused before the
    // microphone is opened, since its words would have nowhere to go.
    if (aim.mode === 'ask' || aim.canDictate) return listening.start();
    listening.cancel();
    showError('Select a text field in another app, minimize this panel, and reopen it before dictating.', {
      label: NO_TARGET,
    });
  }

  /**
   * Stops listening, because somebody speaks to a window now. Only what was dictated until then has a place to go to.
   */
  function fallSilent(): void {
    const { attempt } = listening;
    // Acts only on a recorder that is running right now; a paused recording, or one that has
    // already stopped, is left as it is.
    if (attempt?.recorder?.state !== 'recording') return;
    if (aim.mode === 'dictate') attempt.finish();
    else {
      // A question broken off halfway is thrown away, not asked.
      cancelListening();
      renderReadyState();
    }
  }

  function cancelListening(): void {
    // A cancelled recording takes its bar along, so callers need not close the bar themselves.
    listening.cancel();
    if (bar.mode) finishShortcut();
  }

  /** Offers to listen again, once what was said is dealt with. */
  function rest(): void {
    view.unmark('is-working');
    view.setFinish({ enabled: true, busy: false });
    // The same condition as in showReady: only a dictation without a target keeps the button
    // disabled.
    view.record.disabled = aim.mode === 'dictate' && !aim.canDictate;
    // The button keeps its present meaning while it serves to stop the speech or to open the
    // settings.
    if (!answers.isSpeaking && !microphoneRecoveryPending) answers.restoreRecordAction();
    // A finished dictation closes its own bar, except when the bar is already leaving after an
    // error, or when words still wait for another try. A question's bar stays for its answer.
    if (bar.mode === 'dictate' && !bar.isLeaving && !listening.hasUnwritten) finishShortcut();
  }

  // Dictation

  async function deliverDictation(text: string, attempt: VoiceCaptureAttempt): Promise<void> {
    const isSending = await isOrderToSend(text, attempt, request);
    // The check took time, and the recording may have been cancelled or replaced meanwhile.
    // Nothing has reached the host yet, so stopping here has no effect on the other app.
    if (!listening.isCurrent(attempt)) return;
    // What the host has begun can't be taken back.
    view.setFinish({ enabled: false, busy: true });
    const into = targetOf(aim, 'the previous app');
    view.sayInPanel(
      isSending ? 'Sending…' : 'Inserting text…',
      isSending ? `Sending from ${into}.` : `Adding it in ${into}.`,
    );
    if (bar.mode === 'dictate') {
      const label = 'Inserting dictated text';
      view.label(view.finish, { text: isSending ? 'Sending…' : 'Inserting…', label, title: label });
    }
    // An order to send only submits the field; the spoken words themselves are not inserted.
    const answer = await (isSending ? host.submitText() : host.insertText(text));
    if (answer.ok) return;
    // Set before the panel opens: setExpanded passes the host's state to updateOverlayState, which
    // would otherwise replace the failed dictation with the ready state. setVoiceMode and
    // startListening clear it.
    insertionRecovery = true;
    // The bar goes but the window stays, because the panel opens in it next.
    if (bar.mode) finishShortcut({ hide: false });
    await setExpanded(true);
    const what = isSending ? 'send from the focused field' : 'insert the dictated text';
    throw new Error(answer.error || `${BRAND_NAME} could not ${what}.`);
  }

  // Questions

  async function runTask(
    text: string,
    capturing: Promise<VoiceScreenCapture | undefined> = captureScreen(host),
  ): Promise<void> {
    const command = text.trim();
    const isShortcut = bar.mode === 'ask';
    // Taken at the start, so that after each wait a bar's question can tell whether the bar still
    // waits for this very answer. A question from the panel counts as wanted throughout.
    const isWanted = isShortcut ? bar.waitingForAnswer() : () => true;
    report('ask-command-handoff', { length: command.length, shortcut: isShortcut, mode: aim.mode });
    if (!command) throw new Error('I didn’t hear a request. Speak for a moment, then try again.');
    view.sayInPanel('Thinking…', '');
    if (isShortcut) view.barStatus.textContent = 'Thinking…';
    const screen = await capturing;
    // The bar may have been closed during the capture; then the question is not asked at all.
    if (!isWanted()) return;
    // Chosen before asking and kept afterwards, since openTask and openShortcutTask open the
    // thread of the conversation used last.
    conversation = screen?.privateSession ? conversations.private : conversations.open;
    // Remembered so that a growing answer stops being shown once another recording has taken its
    // place.
    const { attempt } = listening;
    const onWritten = (text: string) => {
      const written = plainAnswer(brokenOff(text));
      if (!written || !isWanted() || listening.attempt !== attempt) return;
      if (isShortcut) view.sayInBar(WRITING, written);
      else answers.write(written);
    };
    const question = new AbortController();
    // Only a question from the bar is kept here, so cancelShortcut can abort that one and leaves a
    // question from the panel running.
    if (isShortcut) asking = question;
    const { signal } = question;
    const answer = await conversation.ask(command, screen, { isWanted, onWritten, signal });
    // Without an answer there is nothing to show, and this is not treated as an error.
    if (!answer) return;
    const { isPrivate } = conversation;
    if (isShortcut) answers.showInBar(answer, { isPrivate });
    // Somebody may dictate by now, and the microphone would hear it.
    else answers.showInPanel(command, answer, { screen, isPrivate, isSilent: listening.isRecording() });
  }

  // Errors

  function showCaptureFailure(error: unknown): void {
    const message = errorMessage(error) || `${BRAND_NAME} could not run that voice task.`;
    report('voice-error', { name: nameOf(error), message });
    showError(message, {
      label: failureLabel(message),
      ...(listening.hasUnwritten && { recovery: 'retry_transcription' }),
    });
  }

  function showMicrophoneError(error: unknown): void {
    // The browser reports a refused permission under these names. Only then do the settings help;
    // for other failures the device itself is the likelier cause.
    const isRefused = ['NotAllowedError', 'SecurityError'].includes(nameOf(error));
    const askAgainKey = isMac() ? 'Fn Space' : ASK_SHORTCUT;
    if (isRefused)
      showError(
        `Enable microphone access for ${BRAND_NAME} (or your browser for the local build), then press ${askAgainKey} again.`,
        { label: 'Microphone blocked', recovery: 'microphone_settings' },
      );
    else
      showError(
        `The microphone is unavailable. Check that it is connected and not already in use, then press ${askAgainKey} again.`,
        { label: 'Microphone unavailable' },
      );
  }

  function showError(
    message: string,
    { label = 'Try again', recovery }: { readonly label?: string; readonly recovery?: Recovery } = {},
  ): void {
    console.error('[Voice] Voice overlay error:', message);
    answers.stopSpeaking({ restore: false });
    // Gives up the current recording, if there is one, before the panel and the bar tell of the
    // problem.
    listening.attempt?.release();
    const needsSettings = recovery === 'microphone_settings';
    showProblem(view, aim, { label, message, needsSettings });
    // Has to agree with the button that showProblem has just labelled: pressRecord opens the
    // settings by this flag, not by the label.
    setMicrophoneRecovery(needsSettings);
    view.mark('is-transcription-retry', recovery === 'retry_transcription');
    // A question's error takes the place of its answer and leaves after 5000 ms, even when it
    // points to the settings. A failed transcription goes to the other branch, which has room for
    // the retry.
    if (bar.mode === 'ask' && recovery !== 'retry_transcription') {
      bar.showResult(label, message, 'message');
      bar.leaveAfter(DISMISS_MS.question, closeResult);
    } else if (bar.mode) {
      showErrorInBar(view, bar.mode, { label, message, recovery });
      // With a way to recover, the bar stays until the person acts; without one it closes after
      // 2200 ms.
      if (!recovery) bar.leaveAfter(DISMISS_MS.dictation, finishShortcut);
    }
  }

  function setMicrophoneRecovery(isPending: boolean): void {
    microphoneRecoveryPending = isPending;
    view.mark('is-microphone-recovery', isPending);
  }

  async function openMicrophoneSettings(): Promise<void> {
    await host.openMicrophoneSettings().catch(() => {});
    // The dictation's bar has done its part once the settings were asked for, whether or not they
    // opened.
    if (bar.mode === 'dictate') finishShortcut();
  }

  // The shortcut's bar

  function handleShortcutDictation(message: ShortcutDictationMessage): void {
    // Only a start message has these fields. The others are reported with null.
    const { mode = null, targetName: name = null } = message as Partial<ShortcutStart>;
    report('shortcut-received', { action: message.action, mode, targetName: name });
    if (message.action === 'start') startShortcut(message);
    else if (message.action === 'ask') switchShortcutToAsk();
    else if (message.action === 'stop') pressFinish();
    else cancelShortcut();
  }

  function startShortcut(message: ShortcutStart): void {
    const isAsk = message.mode === 'ask';
    // What the panel still heard is not meant for this.
    listening.cancel();
    answers.stopSpeaking();
    const targetName = message.targetName?.trim() ?? '';
    // The target's name alone decides: a missing or blank name becomes an empty string, and
    // dictation is then impossible.
    aim = { mode: isAsk ? 'ask' : 'dictate', targetName, canDictate: targetName !== '' };
    // From here on, cancelShortcut can only abort a question of this new run.
    asking = undefined;
    // The bar is opened before the checks below, because showError writes into it only while it
    // has a mode.
    bar.listen(aim);
    const command = message.command.trim();
    if (!isAsk && !aim.canDictate)
      showError('Select a text field in another app, then press Fn Space again.', { label: NO_TARGET });
    else if (isAsk && command) void runWakeCommand(command);
    else void startListening({ isShortcut: true });
  }

  /** Asks at once what was said together with the wake phrase. */
  async function runWakeCommand(command: string): Promise<void> {
    // Taken before the task starts, so the error of a question that was closed or replaced
    // meanwhile is not shown.
    const isWanted = bar.waitingForAnswer();
    answers.clear();
    showTranscript(view, command);
    view.mark('is-working', true);
    view.sayInBar('Thinking…', command);
    view.setFinish({ enabled: false, busy: true });
    try {
      await runTask(command);
    } catch (error) {
      if (isWanted()) showError(errorMessage(error) || `${BRAND_NAME} could not run that voice task.`);
    }
    // A recording that began during the question owns these marks and the finish control now;
    // resetting them would make it look ended.
    if (listening.attempt) return;
    view.unmark('is-working');
    view.setFinish({ enabled: true, busy: false });
  }

  /** Makes a question of the whole recording, with what was dictated before. */
  function switchShortcutToAsk(): void {
    // Does nothing for a bar that already asks, or after the recording has ended, when its text is
    // already on its way.
    if (bar.mode !== 'dictate' || !listening.isRecording()) return;
    listening.resume();
    // Changes the aim that the bar gets next. It also shows the ready state, so the marks and the
    // Stop label have to be set after it.
    setVoiceMode('ask');
    bar.listen(aim);
    view.unmark('is-paused');
    view.mark('is-listening', true);
    view.label(view.record, { text: 'Stop', label: STOP_AND_ASK });
  }

  /** Does what the bar's first button offers: ends the recording, tries it again, or mends what hindered it. */
  function pressFinish(): void {
    // Waiting words come first, then the settings, then a running recording. When none applies,
    // the press closes the bar or its result.
    if (listening.hasUnwritten) listening.retry();
    else if (microphoneRecoveryPending) void openMicrophoneSettings();
    else if (listening.isRecording()) listening.attempt?.finish();
    else if (bar.mode || bar.showsResult) cancelShortcut();
  }

  function cancelShortcut(): void {
    listening.forgetUnwritten();
    // A shown result has no recording or question to break off, so it is only silenced and closed.
    if (bar.showsResult) {
      answers.stopSpeaking({ restore: false });
      closeResult();
      return;
    }
    // Ends the request of a question in the bar; its signal was passed to the conversation in
    // runTask.
    asking?.abort();
    // cancelListening closes the bar itself, so finishShortcut is called only when there is no
    // recording.
    if (listening.attempt) cancelListening();
    else finishShortcut();
  }

  function finishShortcut({ hide = true } = {}): void {
    listening.forgetUnwritten();
    view.setFinish({ enabled: true, busy: false });
    leaveBar({ hide });
  }

  function closeResult(): void {
    // The panel may have been opened since.
    leaveBar({ hide: view.panel.hidden !== false });
  }

  function leaveBar({ hide }: { readonly hide: boolean }): void {
    bar.close();
    // The panel must not go on telling what the bar did.
    renderReadyState();
    // The page has already tidied up its own side, so a failed call to the host changes nothing
    // here.
    host.finishShortcut({ hide }).catch(() => {});
  }

  function openShortcutTask(): void {
    answers.stopSpeaking({ restore: false });
    closeResult();
    // The bar closes even when no thread exists yet; then no task is opened.
    if (conversation.threadId) void host.openTask(conversation.threadId);
  }

  /** The step that the bar asks about was decided in its task: the bar would only lie over it. */
  function followProposal(change: ProposalChange): void {
    const { approvalToken, state } = change;
    // Both conversations hear of it, since the change may belong to either, whichever was used
    // last.
    for (const one of Object.values(conversations)) one.followProposal(change);
    const isAsked = bar.showsResult && approvalToken === answers.approvalToken;
    // A proposal that still waits or has expired leaves the bar open; any other state of the
    // proposal shown there closes it.
    if (isAsked && !isOneOf(state, ['waits', 'expired'])) cancelShortcut();
  }

  const presses: readonly (readonly [HTMLElement, () => unknown])[] = [
    [view.collapse, dismissExpandedPanel],
    [view.record, pressRecord],
    [view.openTask, openTask],
    [view.screenAccess, () => host.openScreenSettings()],
    [view.pause, listening.togglePause],
    [view.finish, pressFinish],
    [view.close, cancelShortcut],
    [view.barOpenTask, openShortcutTask],
    [view.barReview, openShortcutTask],
    [view.barStopAudio, answers.stopInBar],
  ];
  for (const [control, press] of presses) control.addEventListener('click', () => void press());
  host.onState((state) => {
    // The panel takes the place of whatever ran in the bar.
    if (state.expanded && !state.shortcutActive && bar.mode) {
      listening.cancel();
      finishShortcut({ hide: false });
    }
    updateOverlayState(state);
    showPanel(view, state.expanded);
  });
  host.onShortcutDictation(handleShortcutDictation);
  host.onProposalChanged(followProposal);
  // Speech belongs to the browser and could otherwise go on after the page is gone.
  parts.document.defaultView?.addEventListener('pagehide', () => answers.stopSpeaking());
  setVoiceMode('ask');
  // The same handler that the host calls, so a caller can pass on a message directly.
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
    // Only a successful reply that names exactly this action counts as an order. Anything else,
    // including a failed or late request, makes the words text.
    return response.ok && reply.ok && reply.action === 'submit';
  };
  return attempt
    .request(ask, DICTATION_COMMAND_TIMEOUT_MS, 'Dictation command check timed out.')
    .catch(() => false);
}

/**
 * The first match wins: a message with both “could not hear” and “microphone” gives “Couldn’t hear
 * you”. The contracted form matches only with the curly apostrophe.
 */
function failureLabel(message: string): string {
  if (/recording was too short/i.test(message)) return 'Speak a little longer';
  if (/could not hear|couldn’t hear/i.test(message)) return 'Couldn’t hear you';
  return /microphone/i.test(message) ? 'Allow microphone' : 'Dictation failed';
}
