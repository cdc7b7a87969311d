// The pictures and the typography that a document keeps on its way from one service to another.
import { createHash } from 'node:crypto';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { errorCode } from '#shared/coded-error.ts';
import { resolveWorkspacePath } from '../workspace/contract.ts';

export interface ContentImageAsset {
  readonly kind: 'content_image';
  /** Both are the SHA-256 of the stored bytes. */
  readonly id: string;
  readonly sha256: string;
  readonly filename: string;
  readonly mimeType: string;
  readonly width: number;
  readonly height: number;
  readonly bytes: number;
  readonly originalBytes: number;
  readonly savedBytes: number;
  readonly lossless: true;
  readonly alt: string;
  /** The media reference, where the bytes would stand. */
  readonly fileContentBase64: string;
}

export const LARGEST_CONTENT_IMAGE = 10 * 1024 * 1024;
const MOST_PIXELS = 40_000_000;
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

/** Stores a picture under its own digest, where it is never changed again. */
export async function saveContentImage(
  rootDir: string,
  bytes: Buffer,
  { alt = '' }: { readonly alt?: string } = {},
): Promise<ContentImageAsset> {
  const { type, width, height } = (await import('image-size')).imageSize(bytes);
  const mimeType = MIME_TYPES.get(type);
  if (!mimeType || bytes.length > LARGEST_CONTENT_IMAGE || width * height > MOST_PIXELS) {
    throw new Error('A document image must be a PNG, JPEG, WebP or GIF of at most 10 MB and 40 megapixels.');
  }
  const id = createHash('sha256').update(bytes).digest('hex');
  const { path } = await resolveWorkspacePath(`content-media/${id}`, { rootDir });
  await mkdir(path, { recursive: true, mode: 0o700 });
  for (const name of ['upload', `original-${id}`]) await writeOnce(join(path, name), bytes);
  return {
    kind: 'content_image',
    id,
    sha256: id,
    filename: `document-image-${id.slice(0, 12)}.${type}`,
    mimeType,
    width,
    height,
    bytes: bytes.length,
    originalBytes: bytes.length,
    savedBytes: 0,
    lossless: true,
    alt: alt.slice(0, 2000),
    fileContentBase64: contentMediaReference(id),
  };
}

async function writeOnce(file: string, bytes: Buffer): Promise<void> {
  await writeFile(file, bytes, { flag: 'wx', mode: 0o600 }).catch(async (error) => {
    if (errorCode(error) !== 'EEXIST' || !bytes.equals(await readFile(file))) throw error;
  });
}
