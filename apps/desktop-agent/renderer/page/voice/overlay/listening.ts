import { errorCode, errorMessage } from '#shared/coded-error.ts';
import { MICROPHONE_CHANNEL, type MicrophoneNews, NO_SPEECH } from '#shared/voice/contract.ts';
import type { VoiceOverlayHost, VoiceScreenCapture } from '#shared/voice/overlay.ts';
import type { RecordingClock } from '../../../contracts/voice/voice-capture.ts';
import { type ShortcutBar, showPaused, showWorkingBar } from './bar.ts';
import {
  type CaptureParts,
  createVoiceCaptureAttempt,
  silenceLimits,
  type VoiceCaptureAttempt,
} from './capture.ts';
import { type Aim, showListening, showTranscript, showWorking, targetOf } from './panel.ts';
import type { Surfaces } from './surfaces.ts';

const TRANSCRIPTION_TIMEOUT_MS = 30_000;
/** In bytes. */
const SHORTEST_RECORDING = 1000;

interface Recorded {
  readonly recording: Blob;
  readonly clock: RecordingClock | undefined;
  readonly recorder: VoiceCaptureAttempt['recorder'];
}

interface ListeningParts extends CaptureParts {
  readonly view: Surfaces;
  readonly bar: ShortcutBar;
  aim(): Aim;
  report(event: string, details: Readonly<Record<string, unknown>>): void;
  /** Inserts or asks what was said. `screen` is what the person saw when a question ended. */
  use(
    text: string,
    attempt: VoiceCaptureAttempt,
    screen: Promise<VoiceScreenCapture | undefined> | undefined,
  ): Promise<void>;
  /** Hears of a recording that nothing came of. */
  failed(error: unknown): void;
  microphoneFailed(error: unknown): void;
  /** Nobody has said a word to the bar. */
  nothingAsked(): void;
  /** Somebody speaks to a window now. */
  othersListen(): void;
  /** What was said is dealt with, well or not. */
  settled(): void;
}

/** Listens to the person, one attempt at a time, and has the recording written down. */
export function createListening(parts: ListeningParts) {
  const { view, bar, capture, host, request, aim, report } = parts;
  const otherListeners = new BroadcastChannel(MICROPHONE_CHANNEL);
  let current: VoiceCaptureAttempt | undefined;
  /** What the bar has heard and could not have written down. It is kept until it is, or the person gives it up. */
  let unwritten: Recorded | undefined;

  const isCurrent = (attempt: VoiceCaptureAttempt) => attempt === current && !attempt.isCancelled;
  const isRecording = () => current?.recorder !== undefined && current.recorder.state !== 'inactive';
  const tellOthers = () => otherListeners.postMessage('listens' satisfies MicrophoneNews);
  // The bar lies above every window: whichever comes to the front, it stays in sight.
  otherListeners.onmessage = ({ data }: MessageEvent<MicrophoneNews>) =>
    data === 'listens' && parts.othersListen();

  async function start(): Promise<void> {
    // Whatever listened until now gives its microphone back first.
    cancel();
    const attempt = createVoiceCaptureAttempt(parts, aim().mode);
    current = attempt;
    tellOthers();
    try {
      await attempt.start((recording) => {
        const { clock, recorder } = attempt;
        void writeDown({ recording, clock, recorder }, attempt);
      });
      if (!isCurrent(attempt)) return;
      detectSilence(attempt);
      showListening(view, aim());
    } catch (error) {
      report('recording-error', { name: nameOf(error), message: errorMessage(error) });
      attempt.release();
      if (!isCurrent(attempt)) return;
      current = undefined;
      parts.microphoneFailed(error);
    }
  }

  function detectSilence(attempt: VoiceCaptureAttempt): void {
    attempt.listen({
      ...silenceLimits(aim().mode, bar.mode === 'ask'),
      onNoSpeech() {
        if (aim().mode === 'dictate') {
          // A quiet microphone may have heard more than the detector.
          view.barStatus.textContent = 'Finishing…';
          attempt.finish();
        } else if (bar.mode === 'ask') parts.nothingAsked();
      },
      onSilence() {
        if (aim().mode === 'ask') view.sayInPanel('Thinking…', '');
        else view.sayInPanel('Adding your words…', 'Preparing your text.');
        if (bar.mode === 'dictate') view.sayInBar('Finishing…', `Adding text in ${targetOf(aim())}`);
        if (bar.mode === 'ask') view.sayInBar('Thinking…', '');
        attempt.finish();
      },
    });
  }

  function cancel(): void {
    current?.cancel();
    current = undefined;
    view.unmark('is-listening', 'is-working', 'is-paused');
  }

  async function writeDown(recorded: Recorded, attempt: VoiceCaptureAttempt): Promise<void> {
    if (!isCurrent(attempt)) return;
    forgetUnwritten();
    const { size: bytes, type } = recorded.recording;
    const { mode } = aim();
    report('transcription-start', { bytes, type, mode });
    attempt.release();
    showWorking(view, aim());
    view.setFinish({ enabled: bar.mode !== 'ask', busy: true });
    if (bar.mode) showWorkingBar(view, bar.mode);
    try {
      if (bytes < SHORTEST_RECORDING)
        throw new Error('The recording was too short. Speak for a moment, then try again.');
      const screen = mode === 'ask' ? captureScreen(host) : undefined;
      const text = await transcribe(recorded, attempt).catch((error: unknown) => {
        const isWorthKeeping = bar.mode !== undefined && errorCode(error) !== NO_SPEECH;
        if (isCurrent(attempt) && isWorthKeeping) unwritten = recorded;
        throw error;
      });
      if (!isCurrent(attempt)) return;
      showTranscript(view, text);
      await parts.use(text, attempt, screen);
    } catch (error) {
      if (isCurrent(attempt)) parts.failed(error);
    } finally {
      if (attempt === current) {
        current = undefined;
        parts.settled();
      }
    }
  }

  async function transcribe(
    { recording, clock, recorder }: Recorded,
    attempt: VoiceCaptureAttempt,
  ): Promise<string> {
    const { text } = await attempt.request(
      (signal) =>
        recorder && 'transcribe' in recorder
          ? recorder.transcribe({ signal })
          : capture.transcribe(recording, request, { signal, seconds: clock?.seconds() }),
      TRANSCRIPTION_TIMEOUT_MS,
      'Transcription is taking too long. Retry your recording.',
    );
    report('transcription-response', { ok: true, textLength: text.length });
    return text;
  }

  function forgetUnwritten(): void {
    unwritten = undefined;
    view.unmark('is-transcription-retry');
  }

  function resume(attempt: VoiceCaptureAttempt): void {
    attempt.setPaused(false);
    detectSilence(attempt);
  }

  return {
    /** From the opening of the microphone until what was said is dealt with. */
    get attempt(): VoiceCaptureAttempt | undefined {
      return current;
    },
    get hasUnwritten(): boolean {
      return unwritten !== undefined;
    },
    isCurrent,
    isRecording,
    start,
    cancel,
    forgetUnwritten,
    /** Has the recording written down that could not be before. */
    retry(): void {
      if (!unwritten) return;
      current = createVoiceCaptureAttempt(parts, aim().mode, unwritten.clock);
      void writeDown(unwritten, current);
    },
    togglePause(): void {
      if (!current || !isRecording()) return;
      const isPausing = current.recorder?.state === 'recording';
      if (isPausing) {
        current.setPaused(true);
        current.stopListening();
      } else {
        tellOthers();
        resume(current);
      }
      showPaused(view, isPausing, aim());
    },
    resume(): void {
      if (current?.recorder?.state === 'paused') resume(current);
    },
  };
}

/** What the person sees; undefined when that can't be told. */
export function captureScreen(host: VoiceOverlayHost): Promise<VoiceScreenCapture | undefined> {
  return host.captureScreen().catch(() => undefined);
}

export function nameOf(error: unknown): string {
  return error instanceof Error || error instanceof DOMException ? error.name : '';
}
