/** The one recording layer of every microphone in the UI: the global `OrvanVoiceCapture`. */
export interface VoiceCaptureGlobal {
  /** An unstarted recorder for speech. Fails when the browser can't record at all. */
  createRecorder(stream: MediaStream): MediaRecorder;
  /** Tells how much was recorded so far, without the pauses. */
  recordingClock(recorder: RecorderEvents): RecordingClock;
  /** Without seconds the recording is decoded to learn them. */
  transcriptionFormData(recording: Blob, seconds?: number): Promise<FormData>;
  /** What was said. Fails with a message that is fit to show, or with what the request failed with. */
  transcribe(
    recording: Blob | null | undefined,
    request: TranscriptionRequest | undefined,
    options?: TranscriptionOptions,
  ): Promise<Transcription>;
  /** Records one spoken request, and has it transcribed piece by piece while the person speaks. */
  createTurnRecorder(
    stream: MediaStream,
    request: TranscriptionRequest | undefined,
    options?: Pick<TranscriptionOptions, 'traceId'>,
  ): TurnRecorder;
  /** Listens for speech and silence until it is stopped or silence ends it. */
  startSilenceDetector(
    stream: MediaStream | null | undefined,
    options?: SilenceDetectorOptions,
  ): SilenceDetector;
}

export type RecorderEvents = Pick<EventTarget, 'addEventListener'>;

export interface RecordingClock {
  /** At least 1. */
  seconds(): number;
}

/** `request` of `OrvanApi`. */
export type TranscriptionRequest = (
  path: '/api/voice/transcribe',
  options: {
    readonly method: 'POST';
    readonly body: FormData;
    readonly headers?: Record<string, string>;
    readonly signal?: AbortSignal;
  },
) => Promise<{ readonly ok: boolean; readonly status: number; text(): Promise<string> }>;

export interface TranscriptionOptions {
  /** The Auto Browse session that asks. */
  readonly traceId?: string | undefined;
  readonly seconds?: number | undefined;
  readonly signal?: AbortSignal | undefined;
}

export interface Transcription {
  /** Trimmed, and never empty. */
  readonly text: string;
}

export interface TurnRecorderEvents {
  start: Event;
  pause: Event;
  resume: Event;
  stop: Event;
  error: Event & { readonly error?: unknown };
  dataavailable: Event & { readonly data: Blob };
}

/** Works like a media recorder, and knows of speech besides. */
export interface TurnRecorder extends EventTarget {
  readonly state: RecordingState;
  readonly mimeType: string;
  onstart: ((event: Event) => unknown) | null;
  onpause: ((event: Event) => unknown) | null;
  onresume: ((event: Event) => unknown) | null;
  onstop: ((event: Event) => unknown) | null;
  onerror: ((event: TurnRecorderEvents['error']) => unknown) | null;
  ondataavailable: ((event: TurnRecorderEvents['dataavailable']) => unknown) | null;
  start(): void;
  pause(): void;
  resume(): void;
  stop(): void;
  /** Stops, and nothing of it is transcribed any more. */
  cancel(): void;
  /** Somebody speaks. */
  markSpeech(): void;
  /** Speech has paused: what was said so far can be transcribed. */
  flushSegment(): void;
  /**
   * The whole turn's text, once it has stopped. Fails with an `AbortError` when it was cancelled. After any other
   * failure it can be asked for again.
   */
  transcribe(options?: { readonly signal?: AbortSignal }): Promise<Transcription>;
}

export interface SilenceDetectorOptions {
  /** How long the noise of the room is measured at first. 400 unless told. */
  readonly calibrationMs?: number;
  /** The quiet after speech that ends listening. 3000 unless told. */
  readonly silenceMs?: number;
  /** Silence ends nothing before this. As `silenceMs` unless told. */
  readonly minimumListeningMs?: number;
  /** The lowest level that can be speech, from 0 to 1. */
  readonly minimumThreshold?: number;
  /** Speech is so many times louder than the room. */
  readonly noiseMultiplier?: number;
  /** So many loud moments in a row are speech. */
  readonly minimumSpeechFrames?: number;
  /** Gives up when nobody has spoken by then; 0 waits for ever. */
  readonly noSpeechTimeoutMs?: number;
  /** The quiet after speech that is a pause. 600 unless told. */
  readonly segmentPauseMs?: number;
  /** Asked at every moment: false ends the detector without a word. */
  isActive?(): boolean;
  onLevel?(level: number): void;
  onSpeechStart?(): void;
  onPause?(): void;
  onSilence?(): void;
  onNoSpeech?(): void;
}

export interface SilenceDetector {
  stop(): void;
}
