import type { PageConnection } from '#shell/types/index.ts';

export const RECORDER_CHANNELS = {
  picture: 'orvan-cast:picture',
  chunk: 'orvan-cast:chunk',
  failed: 'orvan-cast:failed',
} as const;

/**
 * Records the pictures that the host gives as WebM, and hands the slices over in their order. The host sets the pace:
 * a hidden page's own timers are slow. A quiet page repeats its picture, or players would wait for the first one.
 */
export function recordCast(host: PageConnection, channels: typeof RECORDER_CHANNELS): void {
  const RECORDER_TYPES = ['video/webm;codecs=vp8', 'video/webm;codecs=vp9', 'video/webm'];
  const VIDEO_BITS_PER_SECOND = 4_000_000;
  const CHUNK_MILLISECONDS = 250;
  /** Not in the language's own types yet. */
  type TrackGenerator = MediaStreamTrack & { readonly writable: WritableStream<VideoFrame> };
  type Generator = new (options: { kind: 'video' }) => TrackGenerator;

  /** The size of the first picture, and so of all others: players expect no other. */
  let size: ImageBitmapOptions = {};
  const nextPicture = async () => {
    const bytes = (await host.request(channels.picture)) as Uint8Array<ArrayBuffer> | null | undefined;
    return bytes && createImageBitmap(new Blob([bytes]), size);
  };

  async function record(): Promise<void> {
    let picture = await nextPicture();
    while (picture === null) picture = await nextPicture();
    if (!picture) return;
    size = { resizeWidth: Math.max(2, picture.width), resizeHeight: Math.max(2, picture.height) };
    let shown = picture;
    const track = new (Reflect.get(window, 'MediaStreamTrackGenerator') as Generator)({ kind: 'video' });
    const writer = track.writable.getWriter();
    const mimeType = RECORDER_TYPES.find((type) => MediaRecorder.isTypeSupported(type));
    if (!mimeType) throw new Error('Recording is unavailable.');
    const recorder = new MediaRecorder(new MediaStream([track]), {
      mimeType,
      videoBitsPerSecond: VIDEO_BITS_PER_SECOND,
      videoKeyFrameIntervalDuration: 1_000,
    } as MediaRecorderOptions);
    let handOver: Promise<unknown> = Promise.resolve();
    recorder.ondataavailable = ({ data }) => {
      if (data.size === 0) return;
      handOver = handOver.then(async () =>
        host.request(channels.chunk, new Uint8Array(await data.arrayBuffer())),
      );
      // They are slices of one stream: without one of them the others are worth nothing.
      handOver.catch(fail);
    };
    recorder.start(CHUNK_MILLISECONDS);
    try {
      while (picture !== undefined) {
        const timestamp = Math.round(performance.now() * 1_000);
        await writer.write(new VideoFrame(shown, { timestamp, alpha: 'discard' }));
        picture = await nextPicture();
        if (!picture) continue;
        shown.close();
        shown = picture;
      }
    } finally {
      if (recorder.state !== 'inactive') recorder.stop();
      track.stop();
    }
  }

  const fail = () => host.send(channels.failed);
  record().catch(fail);
}
