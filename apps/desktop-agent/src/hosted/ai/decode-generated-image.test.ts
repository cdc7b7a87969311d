import { crc32, deflateSync } from 'node:zlib';
import { expect, test } from 'vitest';

import { decodeGeneratedImage } from './decode-generated-image.ts';

const SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');

/** Colour, eight bits deep. Noise, so that it doesn't get too small to be taken for a picture. */
function drawImage(
  changes: { width?: number; height?: number; declared?: number; interlace?: number; rowBytes?: number } = {},
): Buffer {
  const { width = 20, height = 10, interlace = 0 } = changes;
  const { declared = height, rowBytes = 1 + width * 3 } = changes;
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(declared, 4);
  header.set([8, 2, 0, 0, interlace], 8);
  const pixels = Buffer.from(Array.from({ length: rowBytes * height }, (_, index) => (index * 7919) % 251));
  return Buffer.concat([SIGNATURE, chunk('IHDR', header), chunk('IDAT', deflateSync(pixels)), chunk('IEND')]);
}

function chunk(type: string, data: Buffer = Buffer.alloc(0)): Buffer {
  const content = Buffer.concat([Buffer.from(type), data]);
  const frame = Buffer.alloc(8);
  frame.writeUInt32BE(data.length, 0);
  frame.writeUInt32BE(crc32(content), 4);
  return Buffer.concat([frame.subarray(0, 4), content, frame.subarray(4)]);
}

function changed(image: Buffer, at: number): Buffer {
  const copy = Buffer.from(image);
  copy.writeUInt8(copy.readUInt8(at) ^ 1, at);
  return copy;
}

test('tells the size of a whole picture', async () => {
  const bytes = drawImage();
  const decoded = await decodeGeneratedImage({
    imageBase64: bytes.toString('base64'),
    mimeType: 'image/PNG',
  });
  expect(decoded).toEqual({ bytes, mimeType: 'image/png', width: 20, height: 10 });
});

test('shows a picture whose colour profile is damaged, as browsers do', async () => {
  const [image, profile] = [drawImage(), changed(chunk('iCCP', Buffer.from('sRGB')), 9)];
  const bytes = Buffer.concat([image.subarray(0, 33), profile, image.subarray(33)]);
  expect(await decodeGeneratedImage({ imageBase64: bytes.toString('base64') })).toMatchObject({ width: 20 });
});

test('knows how the rows of an interlaced picture are laid out', async () => {
  // 8 × 8 pixels: with a byte before each row.
  const rows = [1, 1, 2, 2, 2, 4, 4, 4, 4, 4, 4, 8, 8, 8, 8];
  const length = rows.reduce((total, pixels) => total + 1 + pixels * 3, 0);
  const bytes = drawImage({ width: 8, height: 1, declared: 8, interlace: 1, rowBytes: length });
  const decoded = await decodeGeneratedImage({ imageBase64: bytes.toString('base64') });
  expect(decoded).toMatchObject({ width: 8, height: 8 });
});

test.each([
  ['another format', drawImage(), 'image/jpeg'],
  ['no picture', Buffer.alloc(200, 'x'), undefined],
  ['a damaged picture', changed(drawImage(), 60), undefined],
  ['a picture cut off', drawImage().subarray(0, -20), undefined],
  ['fewer rows than it says', drawImage({ declared: 11 }), undefined],
  ['more rows than it says', drawImage({ declared: 9 }), undefined],
  ['a picture that is too large', drawImage({ declared: 5000 }), undefined],
])('refuses %s', async (_, bytes, mimeType) => {
  const image = { imageBase64: bytes.toString('base64'), mimeType };
  await expect(decodeGeneratedImage(image)).rejects.toThrow(
    'Orvanta image generation returned an invalid image file.',
  );
});
