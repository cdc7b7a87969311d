import type { Page } from 'playwright-core';

import { codedError } from '#shared/coded-error.ts';
import { raceRequestCancellation, throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import { pauseUnlessCancelled } from '../safety/bounded-read.ts';
import { type HostTransport, hostOf } from './attached-pages.ts';
import { nativeBrowserTargetId } from './page-targets.ts';

type ImageFormat = 'png' | 'jpeg';

type WaitReason =
  'navigation_pending' | 'frame_pending' | 'target_unavailable' | 'metadata_pending' | 'transport_pending';

const CAPTURE_TIMEOUT_MS = 15_000;
const ANSWER_TIMEOUT_MS = 3000;
const RETRY_PAUSE_MS = 100;
/** The largest picture: as much as gives 16 MiB of base64. */
const LARGEST_IMAGE_BYTES = 12 * 1024 * 1024;
const NOT_READY = 'The browser viewport is not ready for observation.';

/** A picture of what the page shows, taken by the host without showing, selecting or focusing its tab. */
export async function captureBrowserViewport(
  page: Page,
  signal?: AbortSignal | null,
  options: { readonly transport?: HostTransport | null; readonly format?: ImageFormat } = {},
): Promise<Buffer> {
  const { transport = hostOf(page), format = 'png' } = options;
  if (format !== 'png' && format !== 'jpeg') throw new TypeError('Unsupported browser capture format.');
  throwIfRequestCancelled(signal);
  if (!transport?.present) {
    const quality = format === 'jpeg' ? 80 : undefined;
    return page.screenshot({ type: format, quality, scale: 'css', timeout: 10_000 });
  }

  const startedAt = Date.now();
  const told = new Set<WaitReason>();
  // "Unavailable" is not final either: a navigation may replace the target behind a tab.
  while (!page.isClosed()) {
    throwIfRequestCancelled(signal);
    const targetId = await nativeBrowserTargetId(page, { refresh: told.size > 0 });
    const outcome = targetId
      ? await raceRequestCancellation(signal, () => askForImage(transport, targetId, format))
      : 'metadata_pending';
    throwIfRequestCancelled(signal);
    if (typeof outcome !== 'string') return outcome;

    if (!told.has(outcome)) runtimeLog.event({ event: 'browser_viewport_wait', reason: outcome });
    told.add(outcome);
    if (Date.now() - startedAt >= CAPTURE_TIMEOUT_MS) throw codedError('browser_capture_pending', NOT_READY);
    await pauseUnlessCancelled(RETRY_PAUSE_MS, signal);
  }
  throw codedError('browser_capture_unavailable', NOT_READY);
}

async function askForImage(
  host: HostTransport,
  targetId: string,
  format: ImageFormat,
): Promise<Buffer | WaitReason> {
  const answer = await host
    .request('orvan-browser:capture-viewport', { targetId, format }, ANSWER_TIMEOUT_MS)
    .catch((cause) => {
      throw codedError('browser_capture_unavailable', NOT_READY, { cause });
    });
  if (!answer) return 'transport_pending';
  if (answer.targetId !== targetId) throw codedError('browser_capture_unavailable', NOT_READY);
  const { image, reason } = answer;
  if (image?.length && image.length <= LARGEST_IMAGE_BYTES) return Buffer.from(image);
  return reason ?? 'target_unavailable';
}
