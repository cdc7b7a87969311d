// The instruction, spoken. The host opens one recording for each press; whatever comes of it, the microphone is closed
// and the recording is either sent or given back.
import { fileBase64 } from '#shared/text/file-encoding.ts';
import { MICROPHONE_CHANNEL, type MicrophoneNews } from '#shared/voice/contract.ts';
import type { WritingPanelApi } from '#shared/writing/panel.ts';
import type { VoiceCaptureGlobal } from '../../contracts/voice/voice-capture.ts';
import type { PanelController } from './panel-state.ts';
import { type VoiceProblem, voiceProblem } from './words.ts';

const MAX_LISTEN_MS = 60_000;
const LISTENING = Object.freeze({ silenceMs: 1800, minimumThreshold: 0.006, noSpeechTimeoutMs: 8000 });

type Capture = Pick<VoiceCaptureGlobal, 'createRecorder' | 'recordingClock' | 'startSilenceDetector'>;

interface Recording {
  readonly recorder: MediaRecorder;
  /** Closes the microphone. */
  release(): void;
  cancelled: boolean;
}

export interface SpokenInstruction {
  /** The press of the microphone button. */
  toggle(): void;
}

/** Dictation of an instruction into the panel. Undefined where nothing can be recorded. */
export function createSpokenInstruction(
  api: WritingPanelApi,
  panel: PanelController,
  capture: Capture | undefined,
): SpokenInstruction | undefined {
  if (!capture || !window.MediaRecorder || !navigator.mediaDevices?.getUserMedia) return undefined;
  const { createRecorder, recordingClock, startSilenceDetector } = capture;
  let epoch = 0;
  let current: Recording | undefined;
  panel.onLeave(abandon);
  const otherListeners = new BroadcastChannel(MICROPHONE_CHANNEL);
  otherListeners.onmessage = ({ data }: MessageEvent<MicrophoneNews>) => data === 'listens' && finish();

  function abandon(): void {
    epoch += 1;
    const dropped = current;
    current = undefined;
    if (dropped) {
      dropped.cancelled = true;
      dropped.release();
      if (dropped.recorder.state !== 'inactive') dropped.recorder.stop();
    }
    if (panel.state.voice !== 'idle') panel.change({ voice: 'idle' });
  }

  function finish(): void {
    if (current?.recorder.state === 'recording') current.recorder.stop();
  }

  const giveBack = (id: string) => void api.dictateCancel({ id }).catch(() => {});

  function fail(reason: VoiceProblem | undefined): void {
    panel.change({ voice: 'idle' });
    panel.fail(voiceProblem(reason), 'instruction');
  }

  async function start(): Promise<void> {
    const mine = ++epoch;
    const isOpen = panel.watchOpening();
    const isMine = () => mine === epoch && isOpen();
    panel.change({ voice: 'starting' });

    const started = await api.dictateStart().catch(() => undefined);
    const id = started?.ok ? started.id : undefined;
    if (!isMine()) {
      if (id) giveBack(id);
      return;
    }
    if (!id) return fail(started?.ok === false ? started.reason : undefined);

    otherListeners.postMessage('listens' satisfies MicrophoneNews);
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true }).catch(() => undefined);
    if (!stream || !isMine()) {
      for (const track of stream?.getTracks() ?? []) track.stop();
      giveBack(id);
      if (isMine()) fail('mic_denied');
      return;
    }
    try {
      record(stream, id, isMine);
    } catch {
      for (const track of stream.getTracks()) track.stop();
      current = undefined;
      giveBack(id);
      return fail('recorder_failed');
    }
    panel.change({ voice: 'listening', announcement: 'Listening.' });
  }

  function record(stream: MediaStream, id: string, isMine: () => boolean): void {
    const recorder = createRecorder(stream);
    const clock = recordingClock(recorder);
    const pieces: Blob[] = [];
    let heardNothing = false;
    const stop = () => {
      if (recorder.state === 'recording') recorder.stop();
    };
    recorder.addEventListener('dataavailable', ({ data }) => void (data.size > 0 && pieces.push(data)));
    recorder.addEventListener('stop', () => {
      recording.release();
      if (current === recording) current = undefined;
      const type = recorder.mimeType || pieces[0]?.type || 'audio/webm';
      const audio = new Blob(pieces, { type });
      if (recording.cancelled || !isMine()) giveBack(id);
      else if (heardNothing || audio.size === 0) {
        giveBack(id);
        fail('no_speech');
      } else void transcribe(audio, id, clock.seconds(), isMine);
    });
    recorder.start();
    const detector = startSilenceDetector(stream, {
      ...LISTENING,
      onSilence: stop,
      onNoSpeech() {
        heardNothing = true;
        stop();
      },
    });
    const timer = setTimeout(stop, MAX_LISTEN_MS);
    const recording: Recording = {
      recorder,
      cancelled: false,
      release() {
        clearTimeout(timer);
        detector.stop();
        for (const track of stream.getTracks()) track.stop();
      },
    };
    current = recording;
  }

  async function transcribe(blob: Blob, id: string, seconds: number, isMine: () => boolean): Promise<void> {
    panel.change({ voice: 'transcribing', announcement: 'Turning your voice into text.' });
    const audio = await fileBase64(blob).catch(() => '');
    if (!audio || !isMine()) {
      giveBack(id);
      if (isMine()) fail(undefined);
      return;
    }
    const answer = await api
      .dictateFinish({ audio, id, mimeType: blob.type, seconds })
      .catch(() => undefined);
    if (!isMine()) return;
    if (!answer?.ok) return fail(answer?.reason);
    const { instruction, status } = panel.state;
    const separator = instruction && !/\s$/.test(instruction) ? ' ' : '';
    panel.change({
      voice: 'idle',
      instruction: `${instruction}${separator}${answer.text}`,
      status: status.phase === 'error' ? { phase: 'idle' } : status,
      focus: 'instruction',
      announcement: 'Your words were added. Review them, then use the action button.',
    });
  }

  return Object.freeze({
    toggle() {
      const { voice, status } = panel.state;
      if (status.phase === 'loading') return;
      if (voice === 'listening') finish();
      else if (voice === 'idle') void start();
    },
  });
}
