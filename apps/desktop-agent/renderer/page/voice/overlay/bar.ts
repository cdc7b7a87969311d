// The bar that a shortcut brings up, with what it says and offers.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { VoiceMode } from '#shared/voice/overlay.ts';
import { type Aim, showPanel } from './panel.ts';
import type { StateMark, Surfaces } from './surfaces.ts';

/** What can be done about an error but to speak again. */
export type Recovery = 'microphone_settings' | 'retry_transcription';

export const STOP_AND_ASK = `Stop listening and ask ${BRAND_NAME}`;
const CONTROLS = {
  ask: {
    finish: { text: 'Send now', label: STOP_AND_ASK, title: 'Finish now' },
    close: { text: 'Cancel', label: 'Cancel voice request', title: 'Cancel' },
  },
  dictate: {
    finish: { text: 'Listening', label: 'Finish dictation and insert text', title: 'Finish dictation' },
    close: { text: '', label: 'Close and discard dictation', title: 'Close without inserting' },
  },
};
const PAUSE = { label: 'Pause voice input', title: 'Pause' };
const RESUME = { label: 'Resume voice input', title: 'Resume' };
const PURPOSES = {
  ask: 'is-shortcut-ask',
  dictate: 'is-shortcut-capture',
  result: 'is-shortcut-result',
} satisfies Record<VoiceMode | 'result', StateMark>;

export type ShortcutBar = ReturnType<typeof createShortcutBar>;

/** Knows what the bar shows and when it goes away. While it is there, it takes the panel's place. */
export function createShortcutBar(view: Surfaces) {
  let shown: VoiceMode | 'result' | undefined;
  const questions = createEpoch();
  let leaving: ReturnType<typeof setTimeout> | undefined;

  function stay(): void {
    clearTimeout(leaving);
    leaving = undefined;
  }

  return {
    /** What the person speaks for in the bar; undefined when the bar is closed or shows a result. */
    get mode(): VoiceMode | undefined {
      return shown === 'result' ? undefined : shown;
    },
    /** It shows an answer or an error. */
    get showsResult(): boolean {
      return shown === 'result';
    },
    get isLeaving(): boolean {
      return leaving !== undefined;
    },
    listen(aim: Aim): void {
      shown = aim.mode;
      if (aim.mode === 'ask') questions.begin();
      stay();
      clearResultControls(view);
      showPanel(view, false);
      showListeningBar(view, aim);
      view.setFinish({ enabled: true, busy: false });
    },
    showResult(status: string, help: string, what: 'answer' | 'message'): void {
      shown = 'result';
      stay();
      clearResultControls(view);
      showPanel(view, false);
      showResultBar(view, status, help, what);
    },
    close(): void {
      shown = undefined;
      questions.begin();
      stay();
      clearResultControls(view);
      hideBar(view);
    },
    leaveAfter(delay: number, leave: () => void): void {
      stay();
      leaving = setTimeout(leave, delay);
    },
    /** Gives what tells later whether the bar still waits for the answer to the question of now. */
    waitingForAnswer: questions.watch,
  };
}

function showBar(view: Surfaces, purpose: keyof typeof PURPOSES): void {
  view.unmark(...Object.values(PURPOSES));
  view.mark(PURPOSES[purpose], true);
  view.bar.hidden = false;
}

function labelControls(view: Surfaces, mode: VoiceMode): void {
  view.label(view.finish, CONTROLS[mode].finish);
  view.label(view.close, CONTROLS[mode].close);
}

function showListeningBar(view: Surfaces, aim: Aim): void {
  const { mode } = aim;
  showBar(view, mode);
  view.sayInBar('Listening', mode === 'ask' ? 'Speak naturally · sends when you pause' : dictationHelp(aim));
  labelControls(view, mode);
  labelPause(view, false);
}

const dictationHelp = ({ targetName }: Aim) =>
  targetName ? `Dictating in ${targetName}` : 'Select a text field and try again';

function labelPause(view: Surfaces, isPaused: boolean): void {
  view.label(view.pause, isPaused ? RESUME : PAUSE);
}

export function showPaused(view: Surfaces, isPaused: boolean, aim: Aim): void {
  view.mark('is-paused', isPaused);
  if (isPaused) view.sayInBar('Paused', 'Resume when you’re ready');
  else view.sayInBar('Listening', aim.mode === 'ask' ? 'Ask anything' : dictationHelp(aim));
  labelPause(view, isPaused);
}

export function showWorkingBar(view: Surfaces, mode: VoiceMode): void {
  if (mode === 'ask') view.sayInBar('Thinking…', '');
  else view.label(view.finish, { text: 'Finishing…', label: 'Cancel dictation', title: 'Cancel dictation' });
}

/** An answer, or an error that ends a question. */
function showResultBar(view: Surfaces, status: string, help: string, what: 'answer' | 'message'): void {
  view.unmark('is-listening', 'is-paused');
  showBar(view, 'result');
  view.sayInBar(status, help);
  view.barHelp.title = help;
  view.label(view.close, { text: 'Dismiss', label: `Dismiss ${what}`, title: 'Dismiss' });
}

/** An error after which the bar stays as it is, and its first button offers what can be done. */
export function showErrorInBar(
  view: Surfaces,
  mode: VoiceMode,
  { label, message, recovery }: { label: string; message: string; recovery: Recovery | undefined },
): void {
  view.sayInBar(label, message);
  view.setFinish({ enabled: true, busy: false });
  const settings = 'Open microphone settings';
  if (recovery === 'microphone_settings')
    view.label(view.finish, { text: 'Open Settings', label: settings, title: settings });
  else if (!recovery)
    view.label(view.finish, { text: label, label: 'Dismiss voice error', title: 'Dismiss' });
  else if (mode === 'ask')
    view.label(view.finish, { text: 'Try again', label: 'Try again', title: 'Try the same recording again' });
  else
    view.label(view.finish, {
      text: 'Retry dictation',
      label: 'Retry dictation',
      title: 'Retry the same recording',
    });
}

/** Takes away the buttons of a result. */
function clearResultControls(view: Surfaces): void {
  view.barOpenTask.hidden = true;
  view.barReview.hidden = true;
  view.barStopAudio.hidden = true;
  view.label(view.close, CONTROLS.dictate.close);
}

function hideBar(view: Surfaces): void {
  view.unmark(...Object.values(PURPOSES), 'is-paused', 'is-speaking');
  labelControls(view, 'dictate');
  view.barHelp.title = '';
  view.bar.hidden = true;
}
