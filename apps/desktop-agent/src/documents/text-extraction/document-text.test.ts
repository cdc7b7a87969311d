/*
 * Runs small handmade PDFs through attachment preparation and the document reader, covering text,
 * preview, refusals and resource limits. The PDFs are built in memory, and `prepare` wraps bytes
 * in the data URL that a message would carry. Page extraction is called directly where a test
 * needs limits of its own.
 */
import { deflateSync } from 'node:zlib';
import { expect, test } from 'vitest';

import { openTestPolicy } from '../../hosted/policy/open-test-policy.ts';
import { prepareChatAttachments } from '../prepare-attachments.ts';
import { extractPdfPages, previewPdfPage } from './document-text.ts';

/** One page with this content. The table of objects is left for the reader to rebuild. */
function pdfOf(content: string | Buffer): Buffer {
  // Latin-1 maps each byte to one character, so the string's length is the stream's byte length
  // and the final encoding restores the bytes unchanged.
  const packed = deflateSync(content).toString('latin1');
  const font = '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>';
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 100]/Contents 4 0 R/Resources<</Font<</F ${font}>>>>>>`,
    `<</Length ${packed.length}/Filter/FlateDecode>>stream\n${packed}\nendstream`,
  ].map((object, index) => `${index + 1} 0 obj\n${object}\nendobj\n`);
  return Buffer.from(`%PDF-1.4\n${objects.join('')}trailer\n<</Root 1 0 R>>\n%%EOF`, 'latin1');
}

const HELLO = pdfOf('BT /F 12 Tf 10 50 Td (Hello there) Tj ET');

function prepare(filename: string, mimeType: string, bytes: Buffer) {
  const dataUrl = `data:${mimeType};base64,${bytes.toString('base64')}`;
  return prepareChatAttachments([{ filename, mimeType, size: bytes.length, dataUrl }], openTestPolicy());
}

test('a PDF gives its text and a preview', async () => {
  // The path and the capital extension show that folders are dropped and case is ignored.
  expect(await prepare('C:\\in\\a.PDF', 'application/pdf', HELLO)).toMatchObject([
    { filename: 'a.PDF', text: 'Hello there' },
  ]);
  const [, picture] = String(await previewPdfPage(HELLO)).split('data:image/png;base64,');
  // A PNG has 8 bytes of signature, then 4 of length and 4 of chunk type, so the width starts at
  // byte 16.
  expect(Buffer.from(picture!, 'base64').readUInt32BE(16)).toBe(640);
});

// The expected texts are parts of the messages. The first two files pass the signature check and
// fail later, in the parser and for lack of text.
test.for([
  ['a.pdf', 'application/pdf', Buffer.from('%PDF-1.7 broken'), 'This document is damaged'],
  ['a.pdf', 'application/pdf', pdfOf(''), 'No readable text was found in “a.pdf”.'],
  ['a.png', 'image/png', HELLO, '“a.png” is not a valid PNG image.'],
  ['a.exe', 'application/pdf', HELLO, 'Attachment 1 has an unsupported file type.'],
] as const)(
  'a file that cannot be used is refused in plain words: %#',
  async ([name, type, bytes, message]) => {
    await expect(prepare(name, type, bytes)).rejects.toThrow(message);
  },
);

test('a small PDF that unpacks to a huge one is given up, for its memory or its time', async () => {
  // 200 MiB of a repeated pattern, which deflate packs very small.
  const bomb = pdfOf(Buffer.alloc(200 * 2 ** 20, 'q Q '));
  // The first round puts the deadline ten minutes away, so memory has to end it. The second keeps
  // the default of 512 MiB for unpacked data and allows half a second. Both give the same message.
  for (const limits of [{ unpackedBytes: 64 * 2 ** 20, timeoutMs: 600_000 }, { timeoutMs: 500 }]) {
    await expect(extractPdfPages(bomb, limits)).rejects.toThrow(
      'This document is too large or complex to read.',
    );
  }
});
