import { render } from 'preact';
import type { ObservableStore } from '../../../contracts/observable.ts';
import type {
  FeedbackTone,
  VoiceFeedbackState,
  VoiceInputFeedbackFeature,
} from '../../../contracts/voice/voice-feedback.ts';
import { Button } from '../../core/controls/button.tsx';
import { classNames } from '../../core/controls/class-names.ts';
import { flushSync } from '../../core/flush-sync.ts';
import { createObservableStore, useObservableStore } from '../../core/observable-store.ts';
import './voice-feedback.css';

const BARS = 78;

/** The line under each field that can be spoken into, with its level meter. */
export function createVoiceInputFeedback(): VoiceInputFeedbackFeature {
  const strips = new Map<HTMLElement, VoiceFeedbackStore>();
  return Object.freeze<VoiceInputFeedbackFeature>({
    mount({ button, targetInput }) {
      if (!button || !targetInput) return undefined;
      const known = strips.get(targetInput);
      if (known) return { id: known.snapshot().id };
      const id = `${button.id}-feedback`;
      const store = createVoiceFeedbackStore(id);
      const form = button.closest('form');
      const host = document.createElement('div');
      host.dataset.voiceFeedbackHost = id;
      host.style.display = 'contents';
      form?.append(host);
      const isNotice = form?.classList.contains('start-composer') ?? false;
      flushSync(() => render(<VoiceInputFeedbackView store={store} isNotice={isNotice} />, host));
      targetInput.setAttribute('aria-describedby', id);
      strips.set(targetInput, store);
      return { id };
    },
    set: (field, ...words) => strips.get(field)?.tell(...words),
    setListening: (field, listening) => strips.get(field)?.setListening(listening),
    pushWaveformSample: (field, level) => strips.get(field)?.pushWaveformSample(level),
    clear: (field) => strips.get(field)?.tell(),
  });
}

export interface VoiceFeedbackStore extends ObservableStore<VoiceFeedbackState> {
  tell(message?: string, tone?: FeedbackTone, again?: () => void): void;
  setListening(listening: boolean): void;
  pushWaveformSample(level: number): void;
}

function createVoiceFeedbackStore(id: string): VoiceFeedbackStore {
  const store = createObservableStore<VoiceFeedbackState>({
    id,
    message: '',
    tone: '',
    again: undefined,
    listening: false,
    waveform: [],
  });
  let samples = 0;
  return Object.freeze({
    ...store,
    tell: (message = '', tone: FeedbackTone = '', again?: () => void) =>
      void store.patch({ message, tone, again }),
    setListening: (listening: boolean) => void store.patch({ listening, waveform: [] }),
    pushWaveformSample(level: number) {
      samples += 1;
      const sample = { id: `${id}-waveform-${samples}`, level: Math.min(Math.max(Number(level) || 0, 0), 1) };
      store.patch({ waveform: [...store.snapshot().waveform, sample].slice(-BARS) });
    },
  });
}

interface FeedbackProps {
  readonly store: ObservableStore<VoiceFeedbackState>;
  /** Its text stands out from the composer, as on Home. */
  readonly isNotice: boolean;
}

function VoiceInputFeedbackView({ store, isNotice }: FeedbackProps) {
  const { id, message, tone, again, listening, waveform } = useObservableStore(store);
  const missing = Array.from({ length: BARS - waveform.length }, (_, index) => `${id}-empty-${index}`);
  return (
    <div
      id={id}
      role="status"
      aria-live="polite"
      className={classNames(
        'voice-feedback',
        isNotice && 'is-composer-notice',
        !listening && !message && 'is-empty',
        tone && `is-${tone}`,
      )}
    >
      {listening ? <span className="voice-listening-copy">{message}</span> : message}
      {again && (
        <Button type="button" variant="quiet" size="compact" onClick={again}>
          Try again
        </Button>
      )}
      {listening && (
        <span className="voice-level" aria-hidden="true">
          {missing.map((key) => (
            <i key={key} className="is-empty" style={{ '--voice-level': 0 }} />
          ))}
          {waveform.map((sample) => (
            <i key={sample.id} style={{ '--voice-level': sample.level }} />
          ))}
        </span>
      )}
    </div>
  );
}
