// Generated pictures, named by their content. Conversations hold only the name.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

import { sha256 } from '#common/sha256.ts';
import { unlessMissing } from '#common/storage/unless-missing.ts';
import { currentExecution } from '../../execution/scope.ts';
import type { RouteHandler } from '../../runtime/route.ts';
import { createRouteTable } from '../../runtime/route-table.ts';
import { decodeTarget } from '../../runtime/route-target.ts';
import { sendJson } from '../../runtime/send-json.ts';
import { writePrivateFile } from '../library/store-file.ts';

export interface ImageAssets {
  /** Keeps a picture. One of a private session is never written: it stays in memory, among the newest few. */
  saveGeneratedImageAsset(bytes: Buffer): Promise<{ readonly assetId: string }>;
  readGeneratedImageAsset(assetId: string): Promise<{ bytes: Buffer; mimeType: 'image/png' } | null>;
}

const PRIVATE_IMAGES = 12;

/**
 * Accepts exactly the names that `saveGeneratedImageAsset` makes: 32 lowercase hexadecimal digits.
 */
export function isGeneratedImageAssetId(value: unknown): value is string {
  return typeof value === 'string' && /^[a-f0-9]{32}$/.test(value);
}

export function createImageAssets(rootDir: string): ImageAssets {
  // Lives as long as this object, so the pictures of private sessions are gone after a restart.
  const privateImages = new Map<string, Buffer>();
  const fileOf = (assetId: string) => join(rootDir, 'data', 'generated-assets', `${assetId}.png`);

  function remember(assetId: string, bytes: Buffer): void {
    // Setting a key that is already there would leave it at its old place. Deleting it first makes
    // a repeated picture the newest again.
    privateImages.delete(assetId);
    // The copy keeps the stored picture unchanged if the caller reuses its buffer.
    privateImages.set(assetId, Buffer.from(bytes));
    // With 13 pictures the slice holds just the first, which is dropped; with 12 or fewer it is
    // empty.
    for (const old of [...privateImages.keys()].slice(0, -PRIVATE_IMAGES)) privateImages.delete(old);
  }

  return Object.freeze({
    async saveGeneratedImageAsset(bytes) {
      // The same bytes give the same name, so saving a picture twice leaves one file.
      const assetId = sha256(bytes).slice(0, 32);
      if (currentExecution()?.privateSession) remember(assetId, bytes);
      else await writePrivateFile(fileOf(assetId), bytes);
      return { assetId };
    },
    async readGeneratedImageAsset(assetId) {
      // The id becomes part of a file path, so anything but a plain name is turned away before
      // `fileOf` sees it.
      if (!isGeneratedImageAssetId(assetId)) return null;
      // Memory comes first, as a private picture has no file to fall back on.
      const bytes = privateImages.get(assetId) ?? (await unlessMissing(readFile(fileOf(assetId))));
      return bytes && { bytes, mimeType: 'image/png' };
    },
  } satisfies ImageAssets);
}

export function createGeneratedImageRouteHandler(assets: ImageAssets): RouteHandler {
  return createRouteTable({
    async 'GET /api/generated-images/:assetId'(_request, reply, assetId) {
      const image = await assets.readGeneratedImageAsset(decodeTarget(assetId));
      // An id of the wrong form and a picture that is gone get the same answer, since both read as
      // null.
      if (!image) {
        sendJson(reply, 404, { ok: false, error: 'This image is no longer available on this device.' });
        return;
      }
      sendJson(reply, 200, {
        ok: true,
        mimeType: image.mimeType,
        imageBase64: image.bytes.toString('base64'),
      });
    },
  });
}
