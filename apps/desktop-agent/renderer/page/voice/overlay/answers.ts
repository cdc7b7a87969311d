import type { VoiceOverlayHost, VoiceScreenCapture } from '#shared/voice/overlay.ts';
import { plainAnswer } from '../plain-answer.ts';
import type { ShortcutBar } from './bar.ts';
import type { SpokenAnswer } from './conversation.ts';
import { type Aim, clearResult, labelRecord, noteOnAnswer } from './panel.ts';
import { createSpeaker } from './speech.ts';
import type { Surfaces } from './surfaces.ts';

const DISMISS_MS = { spoken: 4000, unspoken: 8000, stopped: 1500 };

interface AnswersParts {
  readonly view: Surfaces;
  readonly bar: ShortcutBar;
  readonly host: VoiceOverlayHost;
  readonly synthesis: SpeechSynthesis | undefined;
  aim(): Aim;
  closeResult(): void;
}

/** Shows the latest answer in the panel or in the bar, and says it. */
export function createAnswers({ view, bar, host, synthesis, aim, closeResult }: AnswersParts) {
  const speaker = createSpeaker(synthesis);
  let latest: SpokenAnswer | undefined;

  /** Names the record button again by what it does next. */
  const restoreRecordAction = () => labelRecord(view, aim(), latest);

  function speak({ text, language }: SpokenAnswer, ended = (_isSaid: boolean) => {}): boolean {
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
    view.barStopAudio.hidden = !(isSpeaking && bar.showsResult);
  }

  function stopSpeaking({ restore = true } = {}): void {
    speaker.stop();
    showSpeaking(false);
    if (restore) restoreRecordAction();
  }

  /** Shows as much of an answer as there is. */
  function write(text: string): void {
    const isFirst = view.answer.hidden;
    view.result.textContent = text;
    for (const part of [view.result, view.answer, view.exchange]) part.hidden = false;
    view.mark('has-result', true);
    if (isFirst) host.setLayout('result').catch(() => {});
  }

  return {
    get isSpeaking(): boolean {
      return speaker.isSpeaking;
    },
    /** The token of the step that the latest answer asks about, if it does. */
    get approvalToken(): string | undefined {
      return latest?.approvalToken;
    },
    restoreRecordAction,
    stopSpeaking,
    write,
    clear(): void {
      host.setLayout('ready').catch(() => {});
      clearResult(view);
      latest = undefined;
    },
    showInPanel(
      command: string,
      answer: SpokenAnswer,
      {
        screen,
        isPrivate,
        isSilent,
      }: { screen: VoiceScreenCapture | undefined; isPrivate: boolean; isSilent: boolean },
    ): void {
      latest = answer;
      write(plainAnswer(answer.text));
      view.sayInPanel(command, noteOnAnswer(answer));
      view.status.title = command;
      view.screenAccess.hidden = !(
        screen?.ok === false &&
        screen.reason === 'screen_permission_required' &&
        screen.canOpenSettings
      );
      // A private question leaves nothing that could be opened.
      view.openTask.hidden = isPrivate;
      if (isSilent || answer.needsInput || !speak(answer)) restoreRecordAction();
    },
    showInBar(answer: SpokenAnswer, { isPrivate }: { isPrivate: boolean }): void {
      latest = answer;
      const { needsApproval, step } = answer;
      const isAsking = answer.needsInput || needsApproval;
      const shown = step || plainAnswer(answer.text);
      bar.showResult(isAsking ? 'Input needed' : 'Answer', shown || 'The answer is ready.', 'answer');
      view.barOpenTask.hidden = isPrivate || isAsking;
      view.barReview.hidden = isPrivate || !isAsking;
      // A question whether a step may be done stays until somebody has seen it.
      const dismissAfter = (delay: number) => !needsApproval && bar.leaveAfter(delay, closeResult);
      // A machine without a voice says so only when it is to speak.
      const speaks = speak(answer, (isSaid) =>
        dismissAfter(isSaid ? DISMISS_MS.spoken : DISMISS_MS.unspoken),
      );
      if (!speaks) dismissAfter(DISMISS_MS.unspoken);
    },
    stopInBar(): void {
      stopSpeaking({ restore: false });
      view.sayInBar('Stopped', '');
      bar.leaveAfter(DISMISS_MS.stopped, closeResult);
    },
  };
}
