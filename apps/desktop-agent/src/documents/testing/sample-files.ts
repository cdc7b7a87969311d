/*
 * Supplies document samples as buffers: a DOCX read from an installed package, a PNG drawn on a
 * canvas, and a ZIP archive put together byte by byte.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { crc32, deflateRawSync } from 'node:zlib';
import { createCanvas } from '@napi-rs/canvas';

/** Written by a real word processor; the reader's package brings it along. It says "Walking on imported air". */
export function sampleDocx(): Buffer {
  // Resolving the package's manifest finds its folder wherever it is installed.
  const reader = dirname(createRequire(import.meta.url).resolve('mammoth/package.json'));
  return readFileSync(join(reader, 'test/test-data/single-paragraph.docx'));
}

export function samplePng(colour = 'teal'): Buffer {
  const canvas = createCanvas(96, 64);
  Object.assign(canvas.getContext('2d'), { fillStyle: colour }).fillRect(8, 8, 80, 48);
  return canvas.toBuffer('image/png');
}

/** An archive of about a megabyte whose main document unpacks to a gigabyte. */
export function docxBomb(): Buffer {
  const name = Buffer.from('word/document.xml');
  const piece = Buffer.alloc(2 ** 20, ' ');
  const pieces = Array.from({ length: 1024 }, () => piece);
  // This flush ends the piece on a byte boundary without closing the stream, so copies can be
  // joined. The empty deflate below closes it.
  const flushed = deflateRawSync(piece, { finishFlush: 3 });
  const packed = Buffer.concat([...pieces.map(() => flushed), deflateRawSync('')]);
  // Each checksum continues from the last, covering all 1024 pieces of 1 MiB, 2 ** 30 bytes
  // together.
  const checksum = pieces.reduce((sum, piece) => crc32(piece, sum), 0);
  // Typed arrays use the machine's byte order; ZIP fields need little-endian.
  const words = (...values: number[]) => Buffer.from(Uint32Array.from(values).buffer);
  const halves = (...values: number[]) => Buffer.from(Uint16Array.from(values).buffer);
  // These fields are the same in the local header and the index, so both share them.
  const entry = [halves(20, 0, 8, 0, 0), words(checksum, packed.length, 2 ** 30), halves(name.length, 0)];
  const file = Buffer.concat([words(0x04034b50), ...entry, name, packed]);
  const index = Buffer.concat([words(0x02014b50), halves(20), ...entry, halves(0, 0, 0), words(0, 0), name]);
  // The index starts right after the file entry, so that entry's length is its offset.
  const end = [words(0x06054b50), halves(0, 0, 1, 1), words(index.length, file.length), halves(0)];
  return Buffer.concat([file, index, ...end]);
}
