import type { RecorderEvents, RecordingClock } from '../../contracts/voice/voice-capture.ts';

/** In the order in which they are preferred. */
const SPEECH_MIME_TYPES = ['audio/webm;codecs=opus', 'audio/ogg;codecs=opus'];
const SPEECH_AUDIO_BITS_PER_SECOND = 32_000;

export function createRecorder(stream: MediaStream): MediaRecorder {
  const audioBitsPerSecond = SPEECH_AUDIO_BITS_PER_SECOND;
  const supported = SPEECH_MIME_TYPES.filter((type) => MediaRecorder.isTypeSupported?.(type));
  for (const options of [...supported.map((mimeType) => ({ mimeType })), {}]) {
    try {
      return new MediaRecorder(stream, { ...options, audioBitsPerSecond });
    } catch {
      // The next choice may do.
    }
  }
  return new MediaRecorder(stream);
}

/** Counts while it is recorded, so that no upload has to wait for the recording to be decoded. */
export function recordingClock(recorder: RecorderEvents): RecordingClock {
  let total = 0;
  let since: number | undefined;
  const running = () => (since === undefined ? 0 : performance.now() - since);

  function begin(): void {
    since ??= performance.now();
  }
  function end(): void {
    total += running();
    since = undefined;
  }
  for (const event of ['start', 'resume']) recorder.addEventListener(event, begin);
  for (const event of ['pause', 'stop']) recorder.addEventListener(event, end);
  return Object.freeze({ seconds: () => Math.max(1, (total + running()) / 1000) });
}
