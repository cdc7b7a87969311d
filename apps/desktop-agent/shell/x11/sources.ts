import type { DesktopSource, Size, SourceOptions } from '../types/index.ts';
import {
  answerTo,
  atom,
  connectToDisplay,
  type DisplayServer,
  isInState,
  numbersIn,
  readProperty,
} from './client.ts';
import { encodeJpeg, readPixels, toRgba } from './screen.ts';

const PREVIEW: Size = { width: 360, height: 220 };
const PREVIEW_QUALITY = 70;
const ICON_SIZE = 32;
const MOST_ICON_WORDS = 1 << 17;
const NORMAL_STATE = 1;

/** The screen and the windows on it, also those of other programs. Minimised ones have no picture to share. */
export async function listX11Sources({ kinds, previews }: SourceOptions): Promise<DesktopSource[]> {
  const server = await connectToDisplay();
  const { client, root } = server;

  async function withPicture(source: DesktopSource, window: number): Promise<DesktopSource> {
    const preview = previews ? await readPreview(server, window).catch(() => undefined) : undefined;
    return preview ? { ...source, preview } : source;
  }

  async function describe(window: number): Promise<DesktopSource | undefined> {
    if (!(await isInState(client, window, NORMAL_STATE))) return undefined;
    const title = await readProperty(client, window, '_NET_WM_NAME');
    const name = String(title.length > 0 ? title : await readProperty(client, window, 'WM_NAME'));
    const icons = previews && (await readProperty(client, window, '_NET_WM_ICON', MOST_ICON_WORDS));
    const icon = icons ? await encodeIcon(icons) : undefined;
    return withPicture({ id: `window:${window}`, name, ...(icon && { icon }) }, window);
  }

  try {
    const screens = kinds?.includes('screen')
      ? [await withPicture({ id: 'screen:0', name: 'Entire screen' }, root)]
      : [];
    const windows = kinds?.includes('window')
      ? numbersIn(await readProperty(client, root, '_NET_CLIENT_LIST'))
      : [];
    const described = await Promise.all(windows.map(describe));
    return [...screens, ...described.filter((source) => source !== undefined)];
  } finally {
    client.terminate();
  }
}

/**
 * Puts a mark into the name by which the engine finds a window. Window managers show another one, so the person sees
 * nothing of it. Gives the function that takes it away.
 */
export async function markWindow(sourceId: string, mark: string): Promise<() => Promise<void>> {
  const window = Number(sourceId.split(':')[1]);
  const { client } = await connectToDisplay();
  const readName = () => readProperty(client, window, 'WM_NAME');
  const name = await readName();
  const [property, type] = await Promise.all([atom(client, 'WM_NAME'), atom(client, 'STRING')]);
  const write = async (value: Buffer) => {
    client.ChangeProperty(0, window, property, type, 8, value);
    // Requests are carried out in order: the answer to a later one tells that this is done.
    return String(await readName());
  };
  if ((await write(Buffer.from(mark))) !== mark) {
    client.terminate();
    throw new Error('The window is gone.');
  }
  return async () => {
    // The program may have given it another name meanwhile.
    if (String(await readName()) === mark) await write(name);
    client.terminate();
  };
}

/** Fails for a window that is not wholly on the screen. */
async function readPreview(server: DisplayServer, window: number): Promise<Uint8Array> {
  const { width, height } = await answerTo<Size>((done) => server.client.GetGeometry(window, done));
  const pixels = await readPixels(server, window, { x: 0, y: 0, width, height });
  const scale = Math.min(1, PREVIEW.width / width, PREVIEW.height / height);
  const size = {
    width: Math.max(1, Math.round(width * scale)),
    height: Math.max(1, Math.round(height * scale)),
  };
  return (await encodeJpeg(pixels, { width, height }, { size, quality: PREVIEW_QUALITY })).bytes;
}

/** The icon of a window as a PNG. A window brings several; this is the smallest one that is large enough. */
async function encodeIcon(data: Buffer): Promise<Uint8Array | undefined> {
  const icons: (Size & { readonly pixels: Buffer })[] = [];
  for (let at = 0; at + 8 <= data.length; ) {
    const [width, height] = [data.readUInt32LE(at), data.readUInt32LE(at + 4)];
    const end = at + 8 + width * height * 4;
    if (width === 0 || height === 0 || end > data.length) break;
    icons.push({ width, height, pixels: data.subarray(at + 8, end) });
    at = end;
  }
  icons.sort((one, other) => one.width - other.width);
  const icon = icons.find(({ width }) => width >= ICON_SIZE) ?? icons.at(-1);
  if (!icon) return undefined;
  const { createCanvas, ImageData } = await import('@napi-rs/canvas');
  const picture = createCanvas(icon.width, icon.height);
  picture.getContext('2d').putImageData(new ImageData(toRgba(icon.pixels), icon.width, icon.height), 0, 0);
  return picture.encode('png');
}
