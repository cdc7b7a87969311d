/*
 * Records one attempt to hear the person and guards the requests made for it. `start` opens the
 * microphone, lowers the music and records; when the recorder stops, the chunks become one
 * recording for the callback. `listen` adds silence detection to the open stream, so it comes
 * after `start`. `finish` ends only the recording, and the caller still has to `release` the
 * microphone. `cancel` does both, aborts the latest request and is final.
 */
import type { VoiceMode, VoiceOverlayHost } from '#shared/voice/overlay.ts';
import type { ApiRequest } from '../../../contracts/globals/api.ts';
import type {
  RecordingClock,
  SilenceDetector,
  SilenceDetectorOptions,
  TurnRecorder,
  VoiceCaptureGlobal,
} from '../../../contracts/voice/voice-capture.ts';
import { closeMicrophone, duckMusic, openMicrophone } from '../dictation/microphone.ts';

const VOICE_ASK_SILENCE_MS = 3000;
const DICTATION_SILENCE_MS = 1200;
const VOICE_ASK_NO_SPEECH_TIMEOUT_MS = 8000;
const DICTATION_NO_SPEECH_MS = 12_000;

/** One attempt to hear the person, from the open microphone to the text. What replaced it goes before it. */
export interface VoiceCaptureAttempt {
  readonly mode: VoiceMode;
  readonly isCancelled: boolean;
  /**
   * The earlier attempt's clock, if one was given, until this attempt creates its own recorder.
   */
  readonly clock: RecordingClock | undefined;
  readonly recorder: MediaRecorder | TurnRecorder | undefined;
  /** Settles when it records. `recorded` gets the whole recording unless the attempt was cancelled. */
  start(recorded: (recording: Blob) => void): Promise<void>;
  listen(options: SilenceDetectorOptions): void;
  stopListening(): void;
  setPaused(isPaused: boolean): void;
  /** Ends the recording, which goes on to `recorded`. */
  finish(): void;
  /** Closes the microphone and gives the music its volume back. */
  release(): void;
  cancel(): void;
  /** Fails as soon as the attempt is cancelled or the time is up, whatever the request goes on doing. */
  request<Result>(
    run: (signal: AbortSignal) => Promise<Result>,
    limitMs: number,
    message: string,
  ): Promise<Result>;
}

export interface CaptureParts {
  readonly capture: VoiceCaptureGlobal;
  readonly request: ApiRequest;
  readonly host: VoiceOverlayHost;
}

/** An attempt that was recorded before has its clock. */
export function createVoiceCaptureAttempt(
  { capture, request, host }: CaptureParts,
  mode: VoiceMode,
  earlierClock?: RecordingClock,
): VoiceCaptureAttempt {
  let stream: MediaStream | undefined;
  let recorder: MediaRecorder | TurnRecorder | undefined;
  let clock = earlierClock;
  let detector: SilenceDetector | undefined;
  let restoreMusic: (() => void) | undefined;
  let controller: AbortController | undefined;
  let isCancelled = false;

  // May run more than once, as it does when `cancel` comes during `start`. Clearing `restoreMusic`
  // keeps a second call from setting the volume again.
  function release(): void {
    detector?.stop();
    closeMicrophone(stream);
    stream = undefined;
    restoreMusic?.();
    restoreMusic = undefined;
  }

  function finish(): void {
    if (recorder && recorder.state !== 'inactive') recorder.stop();
  }

  async function start(recorded: (recording: Blob) => void): Promise<void> {
    stream = await openMicrophone();
    if (!isCancelled) {
      void host.reportDiagnostic('microphone-ready', { tracks: stream.getTracks().length });
      restoreMusic = await duckMusic(host);
    }
    // A cancel during one of the waits above ran `release` too early to find the stream or the
    // music's restore function, so what arrived since is released here.
    if (isCancelled) return release();
    record(stream, recorded);
  }

  function record(microphone: MediaStream, recorded: (recording: Blob) => void): void {
    const chunks: Blob[] = [];
    const made =
      mode === 'ask' ? capture.createTurnRecorder(microphone, request) : capture.createRecorder(microphone);
    recorder = made;
    clock = capture.recordingClock(made);
    void host.reportDiagnostic('recorder-created', { state: made.state, mimeType: made.mimeType });
    made.addEventListener('dataavailable', (event) => {
      const { data } = event as BlobEvent;
      if (data.size > 0) chunks.push(data);
    });
    made.addEventListener('stop', () => {
      // The chunks are joined only at the stop event, because a MediaRecorder delivers its last
      // data just before it.
      const recording = new Blob(chunks, { type: made.mimeType || 'audio/webm' });
      const { size: bytes, type: mimeType } = recording;
      void host.reportDiagnostic('recorder-stopped', { chunks: chunks.length, bytes, mimeType });
      if (!isCancelled) recorded(recording);
    });
    made.start();
    void host.reportDiagnostic('recorder-started', { state: made.state });
  }

  return Object.freeze<VoiceCaptureAttempt>({
    mode,
    get isCancelled() {
      return isCancelled;
    },
    get clock() {
      return clock;
    },
    get recorder() {
      return recorder;
    },
    start,
    listen(options) {
      // Stops the previous detector, so calling again with other options doesn't leave two
      // running. The options are spread last and can replace any default below, including the
      // callbacks.
      detector?.stop();
      detector = capture.startSilenceDetector(stream, {
        segmentPauseMs: 600,
        minimumSpeechFrames: 3,
        minimumThreshold: 0.0035,
        noiseMultiplier: 1.7,
        isActive: () => recorder?.state === 'recording',
        onSpeechStart: () => recorder && 'markSpeech' in recorder && recorder.markSpeech(),
        onPause: () => recorder && 'flushSegment' in recorder && recorder.flushSegment(),
        ...options,
      });
    },
    stopListening: () => detector?.stop(),
    setPaused(isPaused) {
      // Disabled tracks deliver silence but keep the microphone open, so resuming needs no new
      // stream. A MediaRecorder throws on `pause` or `resume` when inactive, so call this only
      // between start and finish.
      for (const track of stream?.getAudioTracks() ?? []) track.enabled = !isPaused;
      if (isPaused) recorder?.pause();
      else recorder?.resume();
    },
    finish,
    release,
    cancel() {
      // Set before `finish`, whose stop event would otherwise hand the cancelled recording to
      // `recorded`.
      isCancelled = true;
      if (recorder && 'cancel' in recorder) recorder.cancel();
      controller?.abort(new DOMException('Voice capture cancelled', 'AbortError'));
      finish();
      release();
    },
    // Meant for one request at a time, since `cancel` aborts the controller stored last. The race
    // settles on the abort even if `run` ignores its signal: with an AbortError after `cancel`,
    // with a TimeoutError carrying `message` after `limitMs`.
    async request(run, limitMs, message) {
      if (isCancelled) throw new DOMException('Voice capture cancelled', 'AbortError');
      const own = new AbortController();
      controller = own;
      const { signal } = own;
      const timer = setTimeout(() => own.abort(new DOMException(message, 'TimeoutError')), limitMs);
      const aborted = new Promise<never>((_, reject) => {
        signal.addEventListener('abort', () => reject(signal.reason), { once: true });
      });
      try {
        return await Promise.race([run(signal), aborted]);
      } finally {
        clearTimeout(timer);
        // A later request may have stored its own controller meanwhile; clearing that one would
        // put it out of reach of `cancel`.
        if (controller === own) controller = undefined;
      }
    },
  });
}

/** When silence ends a question or a dictation. */
export function silenceLimits(mode: VoiceMode, isShortcut: boolean): SilenceDetectorOptions {
  // A question from the shortcut gets 3000 ms of silence and 8000 ms to begin speaking; elsewhere
  // a question gets 0 for the latter. A dictation gets 1200 and 12000 ms, with or without the
  // shortcut.
  const silenceMs = mode === 'ask' ? VOICE_ASK_SILENCE_MS : DICTATION_SILENCE_MS;
  const patience = isShortcut ? VOICE_ASK_NO_SPEECH_TIMEOUT_MS : 0;
  return {
    silenceMs,
    minimumListeningMs: silenceMs,
    noSpeechTimeoutMs: mode === 'ask' ? patience : DICTATION_NO_SPEECH_MS,
  };
}
