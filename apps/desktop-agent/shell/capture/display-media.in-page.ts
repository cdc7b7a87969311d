import type { PageConnection, SoundSlice } from '../types/index.ts';

export const CHANNELS = {
  ask: 'shell:capture-ask',
  picture: 'shell:capture-picture',
  sound: 'shell:capture-sound',
  end: 'shell:capture-end',
};

/** What the host answers to a page that wants to capture something. */
export type CaptureReply =
  | { readonly error: string; readonly message: string }
  | {
      readonly id: string;
      readonly label: string;
      readonly surface: 'browser' | 'window' | 'monitor';
      readonly sound: boolean;
    };

/**
 * Gives the page a `getDisplayMedia` of ours: the engine refuses its own to pages in our views. The page fetches the
 * pictures one by one, so it gets as many as it can take.
 */
export function answerDisplayMedia(connection: PageConnection, channels: typeof CHANNELS): void {
  /** A track that one writes frames into. The language's own types don't have it yet. */
  type TrackGenerator = MediaStreamTrack & { readonly writable: WritableStream<VideoFrame> };
  type Generator = new (options: { kind: 'video' }) => TrackGenerator;
  type Granted = Extract<CaptureReply, { id: string }>;

  if (!('MediaDevices' in window) || !('getDisplayMedia' in MediaDevices.prototype)) return;
  const TrackGenerator: Generator = Reflect.get(window, 'MediaStreamTrackGenerator');
  const { request, send } = connection;

  async function nextPicture(id: string): Promise<ImageBitmap | null | undefined> {
    const bytes = (await request(channels.picture, id)) as Uint8Array<ArrayBuffer> | null | undefined;
    return bytes && createImageBitmap(new Blob([bytes]));
  }

  async function openPicture({ id, label, surface }: Granted): Promise<MediaStreamTrack> {
    let picture = await nextPicture(id);
    while (picture === null) picture = await nextPicture(id);
    if (!picture) throw new DOMException('Could not start video source', 'NotReadableError');
    const track = new TrackGenerator({ kind: 'video' });
    const writer = track.writable.getWriter();
    const { getSettings } = track;
    const own = { displaySurface: surface, logicalSurface: true, cursor: 'never' };
    Object.defineProperty(track, 'label', { value: label });
    Object.defineProperty(track, 'getSettings', { value: () => ({ ...getSettings.call(track), ...own }) });

    async function show(): Promise<void> {
      while (picture) {
        // Fails when the page has stopped the track and all its copies.
        await writer.write(new VideoFrame(picture, { timestamp: Math.round(performance.now() * 1_000) }));
        const next = await nextPicture(id);
        // Nothing has changed: the same once more, for whoever has joined meanwhile.
        if (next === null) continue;
        picture.close();
        picture = next;
      }
    }
    show()
      .catch(() => {})
      .finally(() => {
        send(channels.end, id);
        writer.close().catch(() => {});
      });
    return track;
  }

  function openSound(id: string): MediaStreamTrack | undefined {
    const context = new AudioContext();
    const output = context.createMediaStreamDestination();
    const [track] = output.stream.getAudioTracks();

    async function play(): Promise<void> {
      /** Up to when each frame of the source has played. */
      const ends = new Map<string, number>();
      for (;;) {
        const slice = (await request(channels.sound, id)) as SoundSlice | null | undefined;
        if (slice === undefined) return;
        if (!slice) continue;
        const buffer = await context.decodeAudioData(slice.bytes.slice().buffer);
        const player = new AudioBufferSourceNode(context, { buffer });
        player.connect(output);
        const start = Math.max(ends.get(slice.frameId) ?? 0, context.currentTime + 0.05);
        player.start(start);
        ends.set(slice.frameId, start + buffer.duration);
      }
    }
    play()
      .catch(() => {})
      .finally(() => {
        track?.stop();
        track?.dispatchEvent(new Event('ended'));
        void context.close();
      });
    return track;
  }

  MediaDevices.prototype.getDisplayMedia = async function getDisplayMedia(options = {}) {
    if (options.video === false) throw new TypeError('Only a request with a picture can be granted.');
    const reply = (await request(channels.ask, Boolean(options.audio))) as CaptureReply;
    if ('error' in reply) throw new DOMException(reply.message, reply.error);
    const sound = reply.sound ? openSound(reply.id) : undefined;
    return new MediaStream([await openPicture(reply), ...(sound ? [sound] : [])]);
  };
}
