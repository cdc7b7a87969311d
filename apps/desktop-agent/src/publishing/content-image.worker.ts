// Makes one PNG smaller and ends. What it gives back shows the same pixels and carries the same notes, or is the original.
import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { parentPort, workerData } from 'node:worker_threads';
import { PNG } from 'pngjs';

export interface OptimisedImage {
  readonly bytes?: Uint8Array;
  readonly error?: string;
}

interface Chunk {
  readonly type: string;
  readonly bytes: Buffer;
}

const SIGNATURE_LENGTH = 8;
/** The bytes around a chunk's data: length, type and checksum. */
const CHUNK_FRAME = 12;
const BIT_DEPTH_AT = 24;

const png = Buffer.from(workerData as Uint8Array);
const answer: OptimisedImage = await optimise(png).then(
  (bytes) => ({ bytes }),
  () => ({ error: 'The document image could not be losslessly optimized.' }),
);
parentPort?.postMessage(answer);

async function optimise(source: Buffer): Promise<Buffer> {
  const chunks = chunksOf(source);
  const pixels = PNG.sync.read(source, { checkCRC: true });
  const isDeep = source.readUInt8(BIT_DEPTH_AT) > 8;
  if (isDeep || chunks.some(({ type }) => type === 'acTL')) return source;

  // The package's own entry loads its program the way a page does.
  const program = createRequire(import.meta.url).resolve('@jsquash/oxipng/codec/pkg/squoosh_oxipng_bg.wasm');
  const codec = await import('@jsquash/oxipng/codec/pkg/squoosh_oxipng.js');
  await codec.default(await readFile(program));
  const smaller = Buffer.from(codec.optimise(source, 2, false, false));
  if (smaller.length >= source.length) return source;
  const shown = PNG.sync.read(smaller, { checkCRC: true });
  const isSame =
    shown.width === pixels.width &&
    shown.height === pixels.height &&
    shown.data.equals(pixels.data) &&
    notesOf(chunksOf(smaller)) === notesOf(chunks);
  return isSame ? smaller : source;
}

/** The chunks of a PNG. Fails unless the file consists of whole ones and ends with its last one. */
function chunksOf(file: Buffer): Chunk[] {
  const chunks: Chunk[] = [];
  let at = SIGNATURE_LENGTH;
  while (file.length - at >= CHUNK_FRAME) {
    const end = at + file.readUInt32BE(at) + CHUNK_FRAME;
    if (end > file.length) throw new Error('A chunk is cut off.');
    chunks.push({ type: file.toString('latin1', at + 4, at + 8), bytes: file.subarray(at, end) });
    at = end;
  }
  if (at !== file.length || chunks.at(-1)?.type !== 'IEND') throw new Error('The file has no end.');
  return chunks;
}

/** The notes in a picture: colour profiles, texts and whatever else isn't the picture itself. */
function notesOf(chunks: readonly Chunk[]): string {
  return chunks
    .filter(({ type }) => /^[a-z]/.test(type) && type !== 'tRNS')
    .map(({ bytes }) => bytes.toString('hex'))
    .sort()
    .join();
}
