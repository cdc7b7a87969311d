import type { ScreensExtension } from 'x11';
import type { Bounds, Capture, JpegOptions, Outcome, Point, Size, TakenPicture } from '../types/index.ts';
import { answerTo, connectToDisplay, type DisplayServer, numbersIn, readProperty } from './client.ts';

const ALL_PLANES = 0xff_ff_ff_ff;
const PIXMAP_FORMAT = 2;

const FIRST_BUTTON = 0x100;

/** Where the pointer is, in the display's own pixels, whatever window it is over, and whether its first button is down. */
export async function queryPointer(): Promise<Point & { readonly isPressed: boolean }> {
  const { client, root } = await connectToDisplay();
  return answerTo<{ rootX: number; rootY: number; keyMask: number }>((done) =>
    client.QueryPointer(root, done),
  )
    .then(({ rootX: x, rootY: y, keyMask }) => ({ x, y, isPressed: (keyMask & FIRST_BUTTON) !== 0 }))
    .finally(() => client.terminate());
}

/**
 * The main screen, and what panels leave free of it. Undefined where the desktop enlarges everything: the engine alone
 * knows by how much.
 */
export async function queryMainScreen(): Promise<{ bounds: Bounds; workArea: Bounds } | undefined> {
  const { client, root } = await connectToDisplay();
  try {
    const resources = (await readProperty(client, root, 'RESOURCE_MANAGER')).toString();
    const dpi = /^Xft\.dpi:\s*(\d+)/m.exec(resources)?.[1] ?? '96';
    if (dpi !== '96' || process.env.GDK_SCALE) return undefined;
    const extension = await answerTo<ScreensExtension>((done) => client.require('xinerama', done));
    const [bounds] = await answerTo<readonly Bounds[]>((done) => extension.QueryScreens(done));
    const [x = 0, y = 0, width = 0, height = 0] = numbersIn(
      await readProperty(client, root, '_NET_WORKAREA'),
    );
    return bounds && { bounds, workArea: width > 0 ? overlap(bounds, { x, y, width, height }) : bounds };
  } finally {
    client.terminate();
  }
}

function overlap(one: Bounds, other: Bounds): Bounds {
  const [x, y] = [Math.max(one.x, other.x), Math.max(one.y, other.y)];
  const right = Math.min(one.x + one.width, other.x + other.width);
  const bottom = Math.min(one.y + one.height, other.y + other.height);
  return { x, y, width: right - x, height: bottom - y };
}

/** A picture of a part of the screen, which is given in the display's own pixels. */
export async function captureScreen(area: Bounds): Promise<Outcome<TakenPicture>> {
  try {
    const server = await connectToDisplay();
    const pixels = await readPixels(server, server.root, area).finally(() => server.client.terminate());
    return { ok: true, value: { toJpeg: (options) => encodeJpeg(pixels, area, options) } };
  } catch {
    return { ok: false, code: 'failed', message: 'The display gives no picture of itself.' };
  }
}

export async function encodeJpeg(
  pixels: Uint8ClampedArray,
  { width, height }: Size,
  { size, quality }: JpegOptions,
): Promise<Capture> {
  const { createCanvas, ImageData } = await import('@napi-rs/canvas');
  const screen = createCanvas(width, height);
  screen.getContext('2d').putImageData(new ImageData(pixels, width, height), 0, 0);
  const picture = createCanvas(size.width, size.height);
  picture.getContext('2d').drawImage(screen, 0, 0, size.width, size.height);
  return { ...size, bytes: await picture.encode('jpeg', quality) };
}

/** The pixels of the root or of another window. */
export async function readPixels(
  { client }: DisplayServer,
  window: number,
  { x, y, width, height }: Bounds,
): Promise<Uint8ClampedArray> {
  const { depth, data } = await answerTo<{ depth: number; data: Buffer }>((done) =>
    client.GetImage(PIXMAP_FORMAT, window, x, y, width, height, ALL_PLANES, done),
  );
  if (depth < 24 || data.length < width * height * 4) throw new Error('The display has other colours.');
  for (let at = 3; at < data.length; at += 4) data[at] = 0xff;
  return toRgba(data.subarray(0, width * height * 4));
}

/** Turns a picture of the display into what canvases take. The display gives blue, green and red. */
export function toRgba(data: Buffer): Uint8ClampedArray {
  for (let at = 0; at < data.length; at += 4) {
    const blue = data[at] ?? 0;
    data[at] = data[at + 2] ?? 0;
    data[at + 2] = blue;
  }
  return new Uint8ClampedArray(data.buffer, data.byteOffset, data.length);
}
