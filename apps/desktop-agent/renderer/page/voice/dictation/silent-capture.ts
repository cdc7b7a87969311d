import type {
  CaptureOptions,
  DictatedField,
  DictationEvents,
  SpokenOptions,
} from '../../../contracts/voice/voice-input.ts';

export type RecordingOptions = SpokenOptions & Pick<CaptureOptions, 'onLevel' | 'onInterrupted' | 'traceId'>;

/** Listens for speech that belongs to no field on the page. It goes into one that nobody sees. */
export function createSilentCapture(
  toggle: (button: HTMLElement, field: DictatedField, options: RecordingOptions) => Promise<void>,
  abandon: (field: DictatedField) => void,
) {
  let silentField: HTMLTextAreaElement | undefined;

  return {
    isSilent: (field: DictatedField) => field === silentField,
    /** Gives what ends it. */
    capture(options: CaptureOptions): () => void {
      silentField ??= createSilentField();
      const field = silentField;
      const listeners = new AbortController();
      const { signal } = listeners;
      field.value = '';
      const settle = <Name extends 'voice-transcript-ready' | 'voice-capture-error'>(
        name: Name,
        tell: (detail: DictationEvents[Name]['detail']) => void,
      ) =>
        field.addEventListener(
          name,
          (event) => {
            listeners.abort();
            tell((event as DictationEvents[Name]).detail);
          },
          { signal },
        );
      settle('voice-transcript-ready', ({ text }) => options.onTranscript(text));
      settle('voice-capture-error', ({ message, lacksMicrophone }) =>
        options.onError(message, lacksMicrophone),
      );
      field.addEventListener('voice-transcribing', () => options.onState?.('transcribing'), { signal });
      options.onState?.('listening');
      const onInterrupted = () => {
        if (signal.aborted) return;
        listeners.abort();
        options.onInterrupted?.();
      };
      void toggle(field.form!, field, { noSpeechTimeoutMs: 0, ...options, onInterrupted });
      return () => {
        if (signal.aborted) return;
        listeners.abort();
        abandon(field);
      };
    },
  };
}

/** A field that nobody sees or reaches, for speech that belongs to none. */
function createSilentField(): HTMLTextAreaElement {
  const form = document.createElement('form');
  const field = document.createElement('textarea');
  form.className = 'auto-browse-capture-form visually-hidden';
  form.ariaHidden = 'true';
  form.inert = true;
  field.tabIndex = -1;
  form.append(field);
  document.body.append(form);
  return field;
}
