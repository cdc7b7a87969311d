import { pause } from '#common/schedule.ts';
import type { ViewportCapture } from '#shared/processes/messages.ts';
import { isWebUrl } from '#shared/tabs/addresses.ts';
import type { PageView } from '#shell/types/index.ts';

const CAPTURE_LIMIT_MS = 2_000;
const PAINT_INTERVAL_MS = 80;
const JPEG_QUALITY = 80;

const UNAVAILABLE = Object.freeze({
  status: 'unavailable',
  reason: 'target_unavailable',
  image: null,
} as const);
const NAVIGATING = Object.freeze({ status: 'waiting', reason: 'navigation_pending', image: null } as const);
const NO_FRAME = Object.freeze({ status: 'waiting', reason: 'frame_pending', image: null } as const);

/**
 * A picture of what a page shows now, taken without showing or focusing it. Never fails: a page that is navigating or
 * paints nothing in time is `waiting`, and may be asked again.
 */
export async function captureOwnedBrowserViewportState(
  view: PageView,
  format: 'png' | 'jpeg',
): Promise<ViewportCapture> {
  const { url, closed } = view.state;
  if (closed) return UNAVAILABLE;
  if (!isWebUrl(url)) return NAVIGATING;

  let navigated = false;
  const offs = (['committed', 'navigated-in-page'] as const).map((event) =>
    view.on(event, ({ mainFrame }) => {
      navigated ||= mainFrame;
    }),
  );
  const image = await Promise.race([freshPicture(view, format), pause(CAPTURE_LIMIT_MS)]).catch(() => {});
  for (const off of offs) off();

  if (view.state.closed) return UNAVAILABLE;
  if (navigated || view.state.url !== url) return NAVIGATING;
  return image?.length ? { status: 'ready', reason: null, image } : NO_FRAME;
}

/** Takes a picture of what a page shows now. The first frame of a page that was resting may be an old one. */
async function freshPicture(view: PageView, format: 'png' | 'jpeg'): Promise<Uint8Array> {
  const rest = await view.keepRendering();
  try {
    await view.capture({ format: 'jpeg', quality: 1, timeoutMs: CAPTURE_LIMIT_MS });
    await pause(PAINT_INTERVAL_MS);
    return (await view.capture({ format, quality: JPEG_QUALITY, timeoutMs: CAPTURE_LIMIT_MS })).bytes;
  } finally {
    rest();
  }
}
