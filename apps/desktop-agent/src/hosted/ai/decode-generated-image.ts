import { Readable } from 'node:stream';
import { crc32, createInflate } from 'node:zlib';

import { BRAND_NAME } from '#shared/brand-config.ts';
import { textOf } from '#shared/checks.ts';

export interface GeneratedImage {
  readonly bytes: Buffer;
  readonly mimeType: 'image/png';
  readonly width: number;
  readonly height: number;
}

interface ImageHeader {
  readonly width: number;
  readonly height: number;
  readonly bitsPerPixel: number;
  readonly isInterlaced: boolean;
}

const SMALLEST_IMAGE = 100;
const LARGEST_IMAGE = 20 * 1024 * 1024;
const LONGEST_SIDE = 4096;
const SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);

/** Samples per pixel, by the colour type. */
const CHANNELS = new Map([
  [0, 1],
  [2, 3],
  [3, 1],
  [4, 2],
  [6, 4],
]);
const BIT_DEPTHS = new Set([1, 2, 4, 8, 16]);

/** Where each pass of an interlaced image begins, and how far its pixels lie apart: across, then down. */
const INTERLACE_PASSES = [
  [0, 8, 0, 8],
  [4, 8, 0, 8],
  [0, 4, 4, 8],
  [2, 4, 0, 4],
  [0, 2, 2, 4],
  [1, 2, 0, 2],
  [0, 1, 1, 2],
] as const;

/** Accepts only a picture that can be shown whole: nobody pays for another. */
export async function decodeGeneratedImage(image: {
  readonly imageBase64?: unknown;
  readonly mimeType?: unknown;
}): Promise<GeneratedImage> {
  const bytes = Buffer.from(textOf(image.imageBase64), 'base64');
  const mimeType = textOf(image.mimeType ?? 'image/png').toLowerCase();
  const header = mimeType === 'image/png' ? readHeader(bytes) : null;
  const data = header && readPixelData(bytes);
  if (!header || !data || !(await isComplete(data, header))) {
    throw new Error(`${BRAND_NAME} image generation returned an invalid image file.`);
  }
  return { bytes, mimeType: 'image/png', width: header.width, height: header.height };
}

/** Reads the header of an image. Its size is bounded before anything is unpacked. */
function readHeader(bytes: Buffer): ImageHeader | null {
  const isPng =
    bytes.length >= SMALLEST_IMAGE &&
    bytes.length <= LARGEST_IMAGE &&
    bytes.subarray(0, 8).equals(SIGNATURE) &&
    bytes.toString('latin1', 12, 16) === 'IHDR';
  if (!isPng) return null;
  const width = bytes.readUInt32BE(16);
  const height = bytes.readUInt32BE(20);
  const [depth = 0, colour = 0, , , interlace = 0] = bytes.subarray(24, 29);
  const channels = CHANNELS.get(colour);
  const isShowable = isSide(width) && isSide(height) && BIT_DEPTHS.has(depth) && channels && interlace <= 1;
  return isShowable ? { width, height, bitsPerPixel: depth * channels, isInterlaced: interlace === 1 } : null;
}

function isSide(length: number): boolean {
  return length >= 1 && length <= LONGEST_SIDE;
}

/** The packed pixels, or null when the file is damaged or cut off. */
function readPixelData(bytes: Buffer): Buffer[] | null {
  const data: Buffer[] = [];
  for (let at = SIGNATURE.length; at + 12 <= bytes.length; ) {
    const end = at + 8 + bytes.readUInt32BE(at);
    if (end + 4 > bytes.length) return null;
    const type = bytes.toString('latin1', at + 4, at + 8);
    // What is not needed to show it, such as a colour profile, has a small letter first.
    const isNeeded = /^[A-Z]/.test(type);
    if (isNeeded && crc32(bytes.subarray(at + 4, end)) !== bytes.readUInt32BE(end)) return null;
    if (type === 'IEND') return data;
    if (type === 'IDAT') data.push(bytes.subarray(at + 8, end));
    at = end + 4;
  }
  return null;
}

async function isComplete(data: readonly Buffer[], header: ImageHeader): Promise<boolean> {
  const expected = unpackedLength(header);
  let length = 0;
  try {
    const pixels: AsyncIterable<Buffer> = Readable.from(data).pipe(createInflate());
    for await (const chunk of pixels) {
      length += chunk.length;
      if (length > expected) return false;
    }
  } catch {
    return false;
  }
  return length === expected;
}

function unpackedLength({ width, height, bitsPerPixel, isInterlaced }: ImageHeader): number {
  const passes = isInterlaced ? INTERLACE_PASSES : [[0, 1, 0, 1] as const];
  return passes.reduce((total, [left, across, top, down]) => {
    const columns = Math.ceil((width - left) / across);
    const rows = Math.ceil((height - top) / down);
    // Each row has one byte of its own before its pixels.
    return columns > 0 && rows > 0 ? total + rows * (1 + Math.ceil((columns * bitsPerPixel) / 8)) : total;
  }, 0);
}
