export interface SoundPiece {
  readonly bytes: Uint8Array;
  readonly from: number;
  /** Its slice goes on. */
  readonly isUnfinished: boolean;
}

/**
 * Gives the slice that this frame is recording: as far as it has come, or ended by a `cut`, which begins the next one,
 * or as the `last`. Runs in the page, where the host calls it again and again: a hidden page's own timers are slow. Null
 * while nothing has played.
 */
export async function takeSound(step: 'look' | 'cut' | 'last'): Promise<SoundPiece | null> {
  type Captured = HTMLMediaElement & { captureStream(): MediaStream };
  interface Recorder {
    readonly context: AudioContext;
    readonly mix: MediaStreamAudioDestinationNode;
    readonly heard: Map<HTMLMediaElement, { stream: MediaStream; source: MediaStreamAudioSourceNode }>;
    slice?: ReturnType<typeof record> | undefined;
  }
  const place = globalThis as { soundRecorder?: Recorder | undefined };

  function open(): Recorder {
    const context = new AudioContext();
    return { context, mix: context.createMediaStreamDestination(), heard: new Map() };
  }

  function streamOf(element: HTMLMediaElement): MediaStream | undefined {
    if (element.srcObject instanceof MediaStream) return element.srcObject;
    try {
      return (element as Captured).captureStream();
    } catch {
      // Another site's, which this page may play but not read.
      return undefined;
    }
  }

  function listen({ context, mix, heard }: Recorder, playing: readonly HTMLMediaElement[]): void {
    for (const [element, { stream, source }] of heard) {
      const isSame = !element.srcObject || element.srcObject === stream;
      if (isSame && playing.includes(element)) continue;
      source.disconnect();
      heard.delete(element);
    }
    for (const element of playing) {
      if (heard.has(element)) continue;
      const stream = streamOf(element);
      if (!stream || stream.getAudioTracks().length === 0) continue;
      const source = context.createMediaStreamSource(stream);
      source.connect(mix);
      heard.set(element, { stream, source });
    }
  }

  function record({ mix }: Recorder) {
    const recorder = new MediaRecorder(mix.stream, { mimeType: 'audio/webm;codecs=opus' });
    const parts: Blob[] = [];
    recorder.ondataavailable = ({ data }) => parts.push(data);
    recorder.start();
    const from = Date.now();
    async function read(isUnfinished: boolean): Promise<SoundPiece> {
      const given = new Promise((resolve) =>
        recorder.addEventListener(isUnfinished ? 'dataavailable' : 'stop', resolve, { once: true }),
      );
      if (isUnfinished) recorder.requestData();
      else recorder.stop();
      await given;
      return { from, bytes: new Uint8Array(await new Blob(parts).arrayBuffer()), isUnfinished };
    }
    return { soFar: () => read(true), end: () => read(false) };
  }

  const playing = [...document.querySelectorAll<HTMLMediaElement>('audio, video')].filter(
    (element) => !element.paused && !element.muted,
  );
  if (playing.length === 0 && !place.soundRecorder) return null;
  const recorder = place.soundRecorder ?? open();
  place.soundRecorder = recorder;
  void recorder.context.resume();
  listen(recorder, step === 'last' ? [] : playing);
  const ended = recorder.slice;
  if (ended && step === 'look') return ended.soFar();
  // The next one begins before this one is ended, so nothing is lost between them.
  recorder.slice = recorder.heard.size > 0 ? record(recorder) : undefined;
  const piece = await ended?.end();
  if (!recorder.slice) {
    place.soundRecorder = undefined;
    await recorder.context.close();
  }
  return piece ?? null;
}
