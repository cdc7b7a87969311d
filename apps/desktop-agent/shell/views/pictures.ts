import { shellError } from '../engine/errors.ts';
import type { EngineAccess } from '../internals.ts';
import type { Capture, CaptureOptions, ViewPictures } from '../types/index.ts';
import type { LiveView } from './live-view.ts';
import { printViewToPdf } from './pdf.ts';
import { writeSavedPage } from './saved-page.ts';

const CAPTURE_LIMIT_MS = 20_000;

export function createPictures(
  live: LiveView,
  engine: EngineAccess,
  folder: string,
  keepRendering: () => Promise<() => void>,
): ViewPictures {
  async function capture(options: CaptureOptions = {}): Promise<Capture> {
    const { format = 'png', quality = 80, area, fullPage = false, timeoutMs = CAPTURE_LIMIT_MS } = options;
    const release = await keepRendering();
    try {
      const picture = live.session.send('Page.captureScreenshot', {
        format,
        ...(format === 'jpeg' && { quality }),
        ...(area && { clip: { ...area, scale: 1 } }),
        captureBeyondViewport: fullPage,
      });
      const { data } = await within(timeoutMs, picture);
      const bytes = Uint8Array.from(Buffer.from(data, 'base64'));
      return { bytes, ...pictureSize(bytes) };
    } finally {
      release();
    }
  }

  return {
    capture,
    printToPdf: (options = {}) => printViewToPdf(live, engine, folder, options),
    async print() {
      await live.own.link.command('print', live.key);
      return { ok: true };
    },
    async savePage(path) {
      const { data } = await live.session.send('Page.captureSnapshot', { format: 'mhtml' });
      const encoding = await live.frames.main.evaluate('document.characterSet').catch(() => undefined);
      await writeSavedPage(data, path, typeof encoding === 'string' ? encoding : undefined);
    },
  };
}

async function within<Value>(limitMs: number, work: Promise<Value>): Promise<Value> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(shellError('timeout', 'The page painted nothing in time.')), limitMs);
  });
  work.catch(() => {});
  return Promise.race([work, late]).finally(() => clearTimeout(timer));
}

/** The size of a picture, read from the picture itself: its scale depends on the display. */
function pictureSize(bytes: Uint8Array): { width: number; height: number } {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const isPng = view.getUint32(0) === 0x89504e47;
  if (isPng) return { width: view.getUint32(16), height: view.getUint32(20) };
  for (let at = 2; at < bytes.length; at += 2 + view.getUint16(at + 2)) {
    const marker = view.getUint8(at + 1);
    // Every "start of frame" marker says the size; three of the range mean something else.
    if (marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker))
      return { height: view.getUint16(at + 5), width: view.getUint16(at + 7) };
  }
  throw shellError('failed', 'The engine gave a picture without a size.');
}
