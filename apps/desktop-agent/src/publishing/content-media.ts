// The pictures and the typography that a document keeps on its way from one service to another.
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { runnable } from '#common/bundles.ts';
import { sha256 } from '#common/sha256.ts';
import { atomicWrite } from '#common/storage/atomic-write.ts';
import { matches, type UnreadMembers } from '#shared/checks.ts';
import { errorCode } from '#shared/coded-error.ts';
import type { ContentImageAsset } from '#shared/publishing/contract.ts';
import { resolveWorkspacePath } from '../workspace/contract.ts';
import type { OptimisedImage } from './content-image.worker.ts';

export const LARGEST_CONTENT_IMAGE = 10 * 1024 * 1024;
const MOST_PIXELS = 40_000_000;
const OPTIMISING_LIMIT_MS = 20_000;
const MIME_TYPES = new Map<unknown, string>([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['webp', 'image/webp'],
  ['gif', 'image/gif'],
]);
const COLOUR = [/^(?:#[\da-f]{3,8}|rgba?\([\d\s.,%]+\)|[a-z]+)$/i];

/** The styles that a document's HTML may have, each with the values that it may take. */
export const contentStyles: Record<string, RegExp[]> = {
  'font-family': [/^[\p{L}\p{N}_\s,"'-]+$/u],
  'font-size': [/^\d+(?:\.\d+)?(?:pt|px|em|rem|%)$/],
  'font-weight': [/^(?:normal|bold|[1-9]00)$/],
  'font-style': [/^(?:italic|normal)$/],
  'text-decoration': [
    /^(?:none|(?:underline|line-through|overline)(?:\s+(?:underline|line-through|overline))*)$/,
  ],
  'text-align': [/^(?:left|right|center|justify|start|end)$/],
  color: COLOUR,
  'background-color': COLOUR,
  'line-height': [/^\d+(?:\.\d+)?(?:pt|px|em|rem|%)?$/],
};

export const contentMediaReference = (id: string) => `orvan-media:${id}`;

export interface CompressedImage {
  readonly bytes: Buffer;
  readonly mimeType: string;
  readonly extension: string;
  readonly width: number;
  readonly height: number;
  readonly originalBytes: number;
  readonly savedBytes: number;
  readonly lossless: true;
}

/** Makes a PNG smaller without changing a pixel or a note in it. Other pictures stay as they are. */
export async function compressContentImage(bytes: Buffer): Promise<CompressedImage> {
  if (!Buffer.isBuffer(bytes) || bytes.length === 0 || bytes.length > LARGEST_CONTENT_IMAGE) {
    throw new Error('Document images must be at most 10 MB each.');
  }
  const { type: extension = '', width, height } = (await import('image-size')).imageSize(bytes);
  const mimeType = MIME_TYPES.get(extension);
  if (!mimeType || !width || !height || width * height > MOST_PIXELS) {
    throw new Error('Use PNG, JPEG, WebP, or GIF images of at most 40 megapixels.');
  }
  const kept = extension === 'png' ? await optimise(bytes) : bytes;
  const sizes = { originalBytes: bytes.length, savedBytes: bytes.length - kept.length };
  return { bytes: kept, mimeType, extension, width, height, ...sizes, lossless: true };
}

async function optimise(png: Buffer): Promise<Buffer> {
  const { promise, resolve, reject } = Promise.withResolvers<Buffer>();
  const worker = new Worker(runnable(new URL('./content-image.worker.ts', import.meta.url)), {
    workerData: png,
    execArgv: [],
    resourceLimits: { maxOldGenerationSizeMb: 256 },
  });
  const deadline = setTimeout(() => resolve(png), OPTIMISING_LIMIT_MS);
  worker.once('message', ({ bytes, error }: OptimisedImage) =>
    bytes ? resolve(Buffer.from(bytes)) : reject(new Error(error)),
  );
  worker.once('error', reject);
  worker.once('exit', (code) => reject(new Error(`Image compression stopped (${code}).`)));
  try {
    return await promise;
  } finally {
    clearTimeout(deadline);
    void worker.terminate();
  }
}

/** Stores a picture under the digest of what is uploaded, where it is never changed again. */
export async function saveContentImage(
  rootDir: string,
  bytes: Buffer,
  { alt = '' }: { readonly alt?: string } = {},
): Promise<ContentImageAsset> {
  const { bytes: kept, extension, ...image } = await compressContentImage(bytes);
  const id = sha256(kept);
  const { path } = await resolveWorkspacePath(`content-media/${id}`, { rootDir });
  await mkdir(path, { recursive: true, mode: 0o700 });
  await writeOnce(join(path, 'upload'), kept);
  await writeOnce(join(path, `original-${sha256(bytes)}`), bytes);
  return {
    kind: 'content_image',
    id,
    sha256: id,
    filename: `document-image-${id.slice(0, 12)}.${extension}`,
    ...image,
    bytes: kept.length,
    alt: alt.slice(0, 2000),
    fileContentBase64: contentMediaReference(id),
  };
}

/** The stored bytes, as long as they are those that were reviewed. */
export async function loadContentImage(
  rootDir: string,
  asset: UnreadMembers<ContentImageAsset>,
): Promise<Buffer> {
  const { kind, id } = asset;
  if (kind !== 'content_image' || !matches(id, /^[\da-f]{64}$/) || asset.sha256 !== id) {
    throw new Error('Invalid document image reference.');
  }
  const { path } = await resolveWorkspacePath(`content-media/${id}/upload`, { rootDir });
  const bytes = await readFile(path);
  if (bytes.length > LARGEST_CONTENT_IMAGE || bytes.length !== asset.bytes || sha256(bytes) !== id) {
    throw new Error('The document image changed after review.');
  }
  return bytes;
}

/**
 * Writes an image unless it is there. The file's place tells its bytes, so one that holds others was damaged, and is
 * written anew.
 */
async function writeOnce(file: string, bytes: Buffer): Promise<void> {
  const stored = await readFile(file).catch((error: unknown) => {
    if (errorCode(error) !== 'ENOENT') throw error;
  });
  if (!stored?.equals(bytes)) await atomicWrite(file, bytes);
}
