import type { Bounds, Capture, JpegOptions, Outcome, Point, Size, TakenPicture } from '../types/index.ts';
import { answerTo, connectToDisplay } from './client.ts';

const ALL_PLANES = 0xff_ff_ff_ff;
const PIXMAP_FORMAT = 2;

/** Where the pointer is, in the display's own pixels, whatever window it is over. */
export async function queryPointer(): Promise<Point> {
  const { client, root } = await connectToDisplay();
  return answerTo<{ rootX: number; rootY: number }>((done) => client.QueryPointer(root, done))
    .then(({ rootX: x, rootY: y }) => ({ x, y }))
    .finally(() => client.terminate());
}

/** A picture of a part of the screen, which is given in the display's own pixels. */
export async function captureScreen(area: Bounds): Promise<Outcome<TakenPicture>> {
  try {
    const pixels = await readPixels(area);
    return { ok: true, value: { toJpeg: (options) => encode(pixels, area, options) } };
  } catch {
    return { ok: false, code: 'failed', message: 'The display gives no picture of itself.' };
  }
}

async function encode(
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

async function readPixels({ x, y, width, height }: Bounds): Promise<Uint8ClampedArray> {
  const { client, root } = await connectToDisplay();
  const { depth, data } = await answerTo<{ depth: number; data: Buffer }>((done) =>
    client.GetImage(PIXMAP_FORMAT, root, x, y, width, height, ALL_PLANES, done),
  ).finally(() => client.terminate());
  if (depth < 24 || data.length < width * height * 4) throw new Error('The display has other colours.');
  // It gives blue, green and red.
  for (let at = 0; at < data.length; at += 4) {
    const blue = data[at] ?? 0;
    data[at] = data[at + 2] ?? 0;
    data[at + 2] = blue;
    data[at + 3] = 0xff;
  }
  return new Uint8ClampedArray(data.buffer, data.byteOffset, width * height * 4);
}
