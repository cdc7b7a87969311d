/** The browser's own speech recognition, as far as it is used here. Not every engine has it. */
interface Recognition {
  lang: string;
  interimResults: boolean;
  continuous: boolean;
  onresult: ((event: { readonly results: ArrayLike<Result> }) => void) | null;
  onspeechstart: (() => void) | null;
  onspeechend: (() => void) | null;
  onerror: (() => void) | null;
  onend: (() => void) | null;
  start(): void;
  stop(): void;
}
interface Result extends ArrayLike<{ readonly transcript: string }> {
  readonly isFinal: boolean;
}

export interface RecognitionHandlers {
  /** All that was said so far. Later words may correct earlier ones. */
  onText(text: string): void;
  onError(): void;
  onEnd(): void;
}

export interface RecognitionSession {
  /** Ends it; the last words still come. */
  stop(): void;
  /** Ends it, and nothing more is heard of it. */
  discard(): void;
}

function recognitionOf(page: object): (new () => Recognition) | undefined {
  const { SpeechRecognition, webkitSpeechRecognition } = page as Record<
    string,
    (new () => Recognition) | undefined
  >;
  return SpeechRecognition ?? webkitSpeechRecognition;
}

export const canRecognize = () => recognitionOf(window) !== undefined;

/** Listens with the browser's own recognition until somebody has been silent for so long. */
export function recognizeSpeech(pauseMs: number, handlers: RecognitionHandlers): RecognitionSession {
  const Engine = recognitionOf(window);
  if (!Engine) throw new Error('There is no speech recognition.');
  const session = new Engine();
  let pause: ReturnType<typeof setTimeout> | undefined;
  const stop = () => {
    clearTimeout(pause);
    session.stop();
  };
  Object.assign(session, {
    lang: 'en-US',
    interimResults: true,
    continuous: true,
  } satisfies Partial<Recognition>);
  session.onresult = ({ results }) => {
    const said = (isFinal: boolean) =>
      Array.from(results)
        .filter((result) => result.isFinal === isFinal)
        .map((result) => result[0]?.transcript ?? '')
        .join('');
    const text = `${said(true)} ${said(false)}`.trim();
    if (text) handlers.onText(text);
  };
  session.onspeechstart = () => clearTimeout(pause);
  session.onspeechend = () => {
    clearTimeout(pause);
    pause = setTimeout(stop, pauseMs);
  };
  session.onerror = handlers.onError;
  session.onend = () => {
    clearTimeout(pause);
    handlers.onEnd();
  };
  session.start();
  return {
    stop,
    discard() {
      clearTimeout(pause);
      session.onresult = session.onerror = session.onend = null;
      try {
        session.stop();
      } catch {
        // It had ended by itself.
      }
    },
  };
}
