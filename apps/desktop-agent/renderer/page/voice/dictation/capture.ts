import type { SilenceDetector, TurnRecorder } from '../../../contracts/voice/voice-capture.ts';
import type { ChangeDraft } from '../../../contracts/voice/voice-input.ts';
import { closeMicrophone } from './microphone.ts';
import type { Pair } from './presentation.ts';
import type { RecognitionSession } from './recognition.ts';
import type { RecordingOptions } from './silent-capture.ts';

export type Recorder = MediaRecorder | TurnRecorder;

/** One recording on its way into its field. */
export interface Capture {
  pair: Pair;
  readonly options: RecordingOptions;
  /** What the field stood for when this began. */
  readonly owner: string;
  /** The composer that keeps the words once the field stands for something else: its own, mostly. */
  readonly keeper: Pair | undefined;
  /** What that stood for, and the text that it held for it. */
  readonly place: string;
  readonly draft: ChangeDraft | undefined;
  /** What the user has typed, then and since. The words come behind it. */
  initialValue: string;
  /** What the field holds. Once the page has put something else there, the field isn't touched. */
  value: string;
  readonly cancellation: AbortController;
  isTranscribing: boolean;
  /** Nobody has spoken so far. Undefined while that can't be told. */
  isQuiet?: boolean;
  /** Shows once more why it could not be written down. */
  tellFailure?: () => void;
  recorder?: Recorder;
  session?: RecognitionSession;
  stream?: MediaStream;
  detector?: SilenceDetector;
  restoreMusic?: () => void;
}

/** How long a pause may be before what was said counts as complete. */
export const PAUSE_MS = { conversation: 3000, composer: 4000 };
const COMPOSER_NO_SPEECH_MS = 12_000;
const LEVEL_INTERVAL_MS = 130;

/** Begins to record. `stopped` gets all of it. */
export function startRecorder(recorder: Recorder, stopped: (recording: Blob, seconds: number) => void): void {
  const since = performance.now();
  const chunks: Blob[] = [];
  recorder.ondataavailable = ({ data }: { data: Blob }) => {
    if (data.size) chunks.push(data);
  };
  recorder.onstop = () => {
    const type = recorder.mimeType || chunks[0]?.type || 'audio/webm';
    stopped(new Blob(chunks, { type }), Math.max(1, (performance.now() - since) / 1000));
  };
  recorder.start();
}

/** Listens for pauses, and for the end of what is said. */
export function detectSilence(
  capture: Capture,
  stream: MediaStream,
  recorder: Recorder,
  parts: {
    readonly isConversation: boolean;
    readonly isCurrent: () => boolean;
    readonly finish: () => void;
    /** Hears how loud it is, from 0 to 1. */
    readonly showLevel: (level: number) => void;
  },
): SilenceDetector {
  const { isConversation, isCurrent, finish } = parts;
  const { noSpeechTimeoutMs, onNoSpeech = finishIfCurrent } = capture.options;
  const turn = 'flushSegment' in recorder ? recorder : undefined;
  let lastLevelAt = 0;
  function finishIfCurrent(): void {
    if (isCurrent()) finish();
  }
  return window.OrvanVoiceCapture.startSilenceDetector(stream, {
    silenceMs: isConversation ? PAUSE_MS.conversation : PAUSE_MS.composer,
    minimumThreshold: 0.006,
    segmentPauseMs: 600,
    noSpeechTimeoutMs: noSpeechTimeoutMs ?? (isConversation ? 0 : COMPOSER_NO_SPEECH_MS),
    isActive: () => isCurrent() && recorder.state === 'recording',
    onSpeechStart() {
      capture.isQuiet = false;
      turn?.markSpeech();
    },
    onPause: () => turn?.flushSegment(),
    onSilence: finishIfCurrent,
    onNoSpeech,
    onLevel(level) {
      capture.isQuiet ??= true;
      const now = performance.now();
      if (now - lastLevelAt < LEVEL_INTERVAL_MS) return;
      lastLevelAt = now;
      parts.showLevel(Math.min(Math.max((level - 0.002) / 0.035, 0), 1));
    },
  });
}

/** Ends a capture with all that it uses. Nothing comes of it any more. */
export function discard(capture: Capture): void {
  const { recorder, session, cancellation } = capture;
  cancellation.abort();
  session?.discard();
  if (recorder) {
    recorder.onstop = null;
    if ('cancel' in recorder) recorder.cancel();
    else if (recorder.state !== 'inactive') recorder.stop();
  }
  release(capture);
}

/** Gives the microphone back, and the music its volume. */
export function release(capture: Capture): void {
  capture.detector?.stop();
  closeMicrophone(capture.stream);
  capture.restoreMusic?.();
  capture.restoreMusic = undefined;
}

/** A text with the spoken words behind it. */
export function withWords(before: string, words: string): string {
  return before + (/\S$/.test(before) ? ' ' : '') + words.trim();
}
