// What the overlay's panel says and offers at each moment.
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { VoiceMode } from '#shared/voice/overlay.ts';
import { isMac } from '../../utilities/platform.ts';
import type { SpokenAnswer } from './conversation.ts';
import type { Surfaces } from './surfaces.ts';

/** What the person speaks for: a question, or text for a field of another app. */
export interface Aim {
  readonly mode: VoiceMode;
  /** The app with that field; empty when it isn't known. */
  readonly targetName: string;
  /**
   * Whether the words have somewhere to go. It matters only in dictation; a question can be asked
   * without it.
   */
  readonly canDictate: boolean;
}

/**
 * Worked out once when the module loads, as the platform doesn't change while the page runs.
 */
export const ASK_SHORTCUT = isMac() ? 'Option (⌥) + Space' : 'Ctrl + Alt + Space';

const idleLabel = ({ mode }: Aim) => (mode === 'ask' ? 'Start listening' : 'Start dictation');

/**
 * An empty name gives the fallback. With the name “Notes” it gives “Notes”; with an empty one,
 * “the active app” unless the caller passes other words.
 */
export const targetOf = ({ targetName }: Aim, unknown = 'the active app') => targetName || unknown;

/**
 * The mark and the hidden property always change together, as closeResult reads the property to
 * tell whether the panel is open.
 */
export function showPanel(view: Surfaces, isShown: boolean): void {
  view.mark('is-collapsed', !isShown);
  view.panel.hidden = !isShown;
}

/** Shows how to begin: nothing is being said, and no words are waiting. */
export function showReady(view: Surfaces, aim: Aim): void {
  const isAsk = aim.mode === 'ask';
  view.status.title = '';
  if (isAsk) view.sayInPanel('Ask anything', 'Choose Start listening, then speak naturally.');
  else if (aim.canDictate) view.sayInPanel(`Dictate in ${targetOf(aim)}`, 'Your words appear at the cursor.');
  else
    view.sayInPanel(
      'Choose where to dictate',
      `Select a text field in another app, then reopen ${BRAND_NAME}.`,
    );
  // Listening can begin for a question at once, but for a dictation only with a target.
  view.record.disabled = !isAsk && !aim.canDictate;
  view.label(view.record, { text: idleLabel(aim), label: idleLabel(aim) });
  view.tipKey.textContent = isAsk ? ASK_SHORTCUT : 'Fn Space';
  view.tipText.textContent = isAsk ? 'Ask from anywhere' : 'Dictation';
}

/** Names the button that begins to listen by what it would do after the latest result. */
export function labelRecord(
  view: Surfaces,
  aim: Aim,
  latest: Pick<SpokenAnswer, 'needsInput'> | undefined,
): void {
  // A result changes the label only for questions: “Reply” if the answer needs input, otherwise
  // “Ask again”. In dictation mode, or without a result, the button keeps its idle label.
  const isNext = aim.mode === 'ask' && latest !== undefined;
  view.label(view.record, {
    text: isNext ? (latest.needsInput ? 'Reply' : 'Ask again') : idleLabel(aim),
    label: isNext ? 'Ask another question' : idleLabel(aim),
  });
}

export function showListening(view: Surfaces, aim: Aim): void {
  const isAsk = aim.mode === 'ask';
  view.mark('is-listening', true);
  view.sayInPanel(
    'Listening…',
    isAsk
      ? `${BRAND_NAME} asks after a short pause. You can also choose Stop.`
      : `Dictating in ${targetOf(aim)}. Choose Stop when you finish.`,
  );
  // The button now ends the recording, so it must work even if it was disabled before.
  view.record.disabled = false;
  view.label(view.record, {
    text: 'Stop',
    label: isAsk ? 'Stop listening and run task' : 'Stop listening and insert text',
  });
}

export function showWorking(view: Surfaces, aim: Aim): void {
  // Listening is over, so its marks go before the working one is set; the styles see one state at
  // a time.
  view.unmark('is-listening', 'is-paused');
  view.mark('is-working', true);
  // Nothing can be begun or stopped from here until the work is done; the page's rest enables the
  // button again.
  view.record.disabled = true;
  view.label(view.record, { text: 'Working…' });
  if (aim.mode === 'ask') view.sayInPanel('Thinking…', '');
  else view.sayInPanel('Adding your words…', `Adding them in ${targetOf(aim, 'the previous app')}.`);
}

export function showTranscript(view: Surfaces, text: string): void {
  view.transcript.textContent = text;
  view.transcript.hidden = false;
  // The transcript lies within the exchange as far as showing goes: both have to be visible, since
  // clearResult hides both.
  view.exchange.hidden = false;
}

export function showProblem(
  view: Surfaces,
  aim: Aim,
  { label, message, needsSettings }: { label: string; message: string; needsSettings: boolean },
): void {
  // An error can come from any state, so the marks of all of them are removed.
  view.unmark('is-listening', 'is-working', 'is-paused', 'has-result');
  view.sayInPanel(label, message);
  view.status.title = '';
  // Stays enabled for questions, so that the person can try again or open the settings.
  view.record.disabled = aim.mode === 'dictate' && !aim.canDictate;
  view.label(
    view.record,
    needsSettings
      ? { text: 'Open Settings', label: 'Open microphone settings' }
      : { text: idleLabel(aim), label: idleLabel(aim) },
  );
}

/** Takes away what came of the last recording. */
export function clearResult(view: Surfaces): void {
  // Hides the parts as well as the mark, so an old answer can't show up beside the next recording.
  view.unmark('has-result');
  for (const part of [
    view.screenAccess,
    view.exchange,
    view.transcript,
    view.answer,
    view.result,
    view.openTask,
  ])
    part.hidden = true;
  // Emptied too, so that showing these parts again doesn't bring back old words.
  view.transcript.textContent = '';
  view.result.textContent = '';
}

/**
 * Only the most pressing note is given: approval comes before input, and the unread screen is
 * mentioned only when neither is needed. An ordinary answer that saw the screen gets an empty
 * string.
 */
export function noteOnAnswer({ needsApproval, needsInput, sawScreen }: SpokenAnswer): string {
  if (needsApproval) return `${BRAND_NAME} needs your approval.`;
  if (needsInput) return `${BRAND_NAME} needs your input.`;
  return sawScreen ? '' : 'Couldn’t read the screen.';
}
