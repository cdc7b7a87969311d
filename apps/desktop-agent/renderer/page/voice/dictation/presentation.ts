// How a field, its button and its form show that somebody speaks into them.
import type { VoiceInputFeedbackFeature } from '../../../contracts/voice/voice-feedback.ts';
import type { DictatedField, DictationEvents } from '../../../contracts/voice/voice-input.ts';
import { changeControl } from './controls.ts';

/** A field and the button that lets one speak into it. */
export interface Pair {
  readonly button: HTMLElement;
  readonly field: DictatedField;
  /** It belongs to nothing that the user sees. */
  readonly isSilent: boolean;
  /** As the button was named before. */
  readonly voiceLabel: string;
  voicePlaceholder: string;
  /** Undefined while the form may be submitted. */
  voiceWasDisabled?: boolean | undefined;
}

type Phase = 'listening' | 'transcribing' | 'ready' | 'error';

const FORM_CLASSES = {
  listening: 'is-voice-listening',
  transcribing: 'is-voice-transcribing',
  ready: 'is-voice-ready',
  error: 'has-voice-error',
} as const satisfies Record<Phase, string>;
const READY_MS = 5000;

export function createPairPresentation(
  feedback: VoiceInputFeedbackFeature,
  isVoiceMode: (field: HTMLElement) => boolean,
) {
  /** What was shown last: at most one form tells of speech at a time. */
  let shown: { readonly pair: Pair; readonly phase: Phase } | undefined;
  let readyTimer: ReturnType<typeof setTimeout> | undefined;
  let clock: ReturnType<typeof setInterval> | undefined;

  function showPhase(pair: Pair, phase: Phase | null): void {
    if (shown && shown.pair !== pair) dismiss();
    shown = phase ? { pair, phase } : undefined;
    markForm(pair, phase);
    changeControl(pair.button, {
      classes: {
        'is-starting': false,
        'is-listening': phase === 'listening',
        'is-transcribing': phase === 'transcribing',
      },
    });
  }

  function markForm({ field }: Pair, phase: Phase | null): void {
    if (!field.form) return;
    const classes = Object.entries(FORM_CLASSES).map(([name, css]) => [css, name === phase]);
    changeControl(field.form, { classes: Object.fromEntries(classes) });
  }

  function dismiss(): void {
    if (!shown) return;
    const { pair } = shown;
    shown = undefined;
    clearInterval(clock);
    markForm(pair, null);
    feedback.clear(pair.field);
  }

  const isNotice = () => shown?.phase === 'ready' || shown?.phase === 'error';

  /** Keeps a form from being sent while its text is still being spoken. */
  function holdSubmit(pair: Pair): void {
    const submit = submitOf(pair);
    if (!submit || pair.voiceWasDisabled !== undefined) return;
    pair.voiceWasDisabled = submit.disabled;
    changeControl(submit, { disabled: true });
  }

  function releaseSubmit(pair: Pair): void {
    const submit = submitOf(pair);
    if (submit && pair.voiceWasDisabled !== undefined)
      changeControl(submit, { disabled: pair.voiceWasDisabled });
    pair.voiceWasDisabled = undefined;
  }

  function rest(pair: Pair, title = pair.voiceLabel): void {
    clearInterval(clock);
    changeControl(pair.button, { disabled: false, label: pair.voiceLabel, title });
    if (shown?.pair === pair && !isNotice())
      changeControl(pair.field, { placeholder: pair.voicePlaceholder });
    releaseSubmit(pair);
    feedback.setListening(pair.field, false);
  }

  /** Notices when the recording no longer belongs to the field: nobody may be recorded unseen. */
  function watch(isOwned: () => boolean, onLost: () => void, tell = () => {}): void {
    clearInterval(clock);
    const look = () => (isOwned() ? tell() : onLost());
    clock = setInterval(look, 1000);
    look();
  }

  return {
    listening(pair: Pair, isOwned: () => boolean, onLost: () => void): void {
      clearTimeout(readyTimer);
      const label = isVoiceMode(pair.field) ? 'Stop and start task' : 'Stop recording';
      showPhase(pair, 'listening');
      changeControl(pair.button, { disabled: false, label, title: label });
      changeControl(pair.field, { placeholder: '' });
      holdSubmit(pair);
      feedback.setListening(pair.field, true);
      const since = Date.now();
      watch(isOwned, onLost, () =>
        feedback.set(pair.field, `Listening · ${clockTime(Date.now() - since)}`, 'listening'),
      );
    },

    transcribing(pair: Pair, canBeStopped: boolean, isOwned: () => boolean, onLost: () => void): void {
      const label = 'Transcribing voice input';
      const placeholder = isVoiceMode(pair.field) ? 'Understanding…' : 'Adding your words…';
      showPhase(pair, 'transcribing');
      changeControl(pair.button, { disabled: !canBeStopped, label, title: label });
      changeControl(pair.field, { placeholder });
      holdSubmit(pair);
      feedback.setListening(pair.field, false);
      feedback.set(pair.field, placeholder, 'assistive');
      watch(isOwned, onLost);
    },

    /** The text stands in the field. `announce` lets its form draw its own conclusions. */
    ready(pair: Pair, announce: () => void): void {
      rest(pair);
      announce();
      showPhase(pair, 'ready');
      feedback.set(pair.field, 'Voice transcription added.', 'assistive');
      clearTimeout(readyTimer);
      readyTimer = setTimeout(() => shown?.pair === pair && isNotice() && dismiss(), READY_MS);
    },

    /** Tasks share a composer: it stands there only while that is what the person spoke into. */
    error(pair: Pair, message: string, isHere: () => boolean, again?: () => void): void {
      rest(pair, message);
      showPhase(pair, 'error');
      let isDrawn: boolean | undefined;
      const draw = () => {
        if (isDrawn === isHere()) return;
        isDrawn = isHere();
        markForm(pair, isDrawn ? 'error' : null);
        if (isDrawn) feedback.set(pair.field, message, 'error', again);
        else feedback.clear(pair.field);
      };
      clock = setInterval(draw, 1000);
      draw();
    },

    reset(pair: Pair): void {
      rest(pair);
      showPhase(pair, null);
      feedback.clear(pair.field);
    },

    /** Takes away what was left to read, of this pair or of whichever has it. */
    clearNotice(pair = shown?.pair): void {
      if (isNotice() && shown?.pair === pair) dismiss();
    },

    isBusy: (form: HTMLFormElement | null) =>
      shown !== undefined && !isNotice() && shown.pair.field.form === form,
  };
}

const submitOf = ({ field }: Pair) =>
  field.form?.querySelector<HTMLButtonElement | HTMLInputElement>('[type="submit"]') ?? null;

/** A time as a clock shows it: 75 seconds are 1:15. */
function clockTime(ms: number): string {
  const seconds = Math.floor(ms / 1000);
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

export function announce<Name extends keyof DictationEvents>(
  field: HTMLElement,
  name: Name,
  detail: DictationEvents[Name]['detail'],
): void {
  field.dispatchEvent(new CustomEvent(name, { bubbles: true, detail }));
}
