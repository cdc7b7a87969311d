import { randomUUID } from 'node:crypto';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { EngineAccess } from '../internals.ts';
import type { PdfOptions } from '../types/index.ts';
import type { LiveView } from './live-view.ts';

/**
 * Prints a view to a PDF. The engine prints ordinary pages only, so the page is written to a file as it stands and that
 * file is printed in a window nobody sees.
 */
export async function printViewToPdf(
  live: LiveView,
  engine: EngineAccess,
  folder: string,
  options: PdfOptions,
): Promise<Uint8Array> {
  const { root } = engine.connection;
  const { data } = await live.session.send('Page.captureSnapshot', { format: 'mhtml' });
  const place = join(folder, 'printing');
  const file = join(place, `${randomUUID()}.mhtml`);
  await mkdir(place, { recursive: true, mode: 0o700 });
  await writeFile(file, data, { mode: 0o600 });
  let targetId: string | undefined;
  try {
    ({ targetId } = await root.send('Target.createTarget', {
      url: pathToFileURL(file).href,
      newWindow: true,
      background: true,
      windowState: 'minimized',
    }));
    const { sessionId } = await root.send('Target.attachToTarget', { targetId, flatten: true });
    const session = engine.connection.session(sessionId);
    await loaded(session);
    const { landscape = false, background = false, preferPageSize = false, pageSize } = options;
    const pdf = await session.send('Page.printToPDF', {
      landscape,
      printBackground: background,
      preferCSSPageSize: preferPageSize,
      ...(pageSize && { paperWidth: pageSize.width, paperHeight: pageSize.height }),
    });
    return Uint8Array.from(Buffer.from(pdf.data, 'base64'));
  } finally {
    if (targetId !== undefined) await root.send('Target.closeTarget', { targetId }).catch(() => {});
    await rm(file, { force: true });
  }
}

async function loaded(session: LiveView['session']): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  session.on('Page.loadEventFired', () => resolve());
  await session.send('Page.enable');
  const state = await session
    .send('Runtime.evaluate', { expression: 'location.protocol === "file:" && document.readyState' })
    // Before there is a document there is nobody to ask.
    .catch(() => undefined);
  if (state?.result.value !== 'complete') await promise;
}
