// These run in a frame page, which may capture what pages may not.

interface Source {
  readonly track: MediaStreamTrack;
  readonly next: () => Promise<string | null>;
}

/** The parts of the engine that the language's own types don't have yet. */
interface Engine {
  readonly desktopFeeds?: Map<number, Source>;
  readonly MediaStreamTrackProcessor: new (options: {
    track: MediaStreamTrack;
  }) => { readonly readable: ReadableStream<VideoFrame> };
}

/**
 * Begins to capture a screen or the marked window, and tells its label. `like` is a feed of the same one: the engine
 * gives no pictures to a second capture, so the two share theirs.
 */
export async function openDesktopFeed(
  id: number,
  like: number | null,
  isScreen: boolean,
  most: { readonly maxWidth: number; readonly maxHeight: number },
  quality: number,
): Promise<string> {
  const engine = globalThis as unknown as Engine;
  const feeds = engine.desktopFeeds ?? new Map<number, Source>();
  const running = like === null ? undefined : feeds.get(like)?.track;

  async function capture(): Promise<MediaStreamTrack | undefined> {
    const wanted = isScreen ? { displaySurface: 'monitor' } : { displaySurface: 'window' };
    const options = { video: wanted, ...(!isScreen && { monitorTypeSurfaces: 'exclude' }) };
    return (await navigator.mediaDevices.getDisplayMedia(options)).getVideoTracks()[0];
  }

  const track = running?.readyState === 'live' ? running.clone() : await capture();
  if (!track) throw new Error('The engine gave no picture.');
  const reader = new engine.MediaStreamTrackProcessor({ track }).readable.getReader();
  const canvas = new OffscreenCanvas(1, 1);
  const context = canvas.getContext('2d', { alpha: false });

  async function next(): Promise<string | null> {
    const { value: frame } = await reader.read();
    if (!frame) return null;
    const { displayWidth, displayHeight } = frame;
    const scale = Math.min(1, most.maxWidth / displayWidth, most.maxHeight / displayHeight);
    canvas.width = Math.max(1, Math.round(displayWidth * scale));
    canvas.height = Math.max(1, Math.round(displayHeight * scale));
    context?.drawImage(frame, 0, 0, canvas.width, canvas.height);
    frame.close();
    const picture = await canvas.convertToBlob({ type: 'image/jpeg', quality });
    const bytes = new Uint8Array(await picture.arrayBuffer());
    return (bytes as unknown as { toBase64(): string }).toBase64();
  }

  Object.assign(globalThis, { desktopFeeds: feeds.set(id, { track, next }) });
  // Of what stands still the engine gives one picture only, perhaps before anyone reads: it shall repeat it each second.
  await track.applyConstraints({ frameRate: { min: 1 } });
  return track.label;
}

/** The next picture of a capture. Null when that has ended. */
export async function nextDesktopPicture(id: number): Promise<string | null> {
  return (await (globalThis as unknown as Engine).desktopFeeds?.get(id)?.next()) ?? null;
}

export function closeDesktopFeed(id: number): void {
  const { desktopFeeds } = globalThis as unknown as Engine;
  desktopFeeds?.get(id)?.track.stop();
  desktopFeeds?.delete(id);
}
