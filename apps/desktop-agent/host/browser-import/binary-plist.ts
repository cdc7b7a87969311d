// Reads Apple's binary property lists, in which Safari keeps its bookmarks and tabs. The bytes come from outside, so
// every position and length is checked, and no object is read twice however often the file names it.
import { codedError } from '#shared/coded-error.ts';

export type PlistValue =
  | null
  | boolean
  | number
  | string
  | Date
  | Uint8Array
  | readonly PlistValue[]
  | { readonly [key: string]: PlistValue };

const HEADER = 'bplist00';
const TRAILER_BYTES = 32;
const MAX_DEPTH = 256;
/** From 1970 to 2001, where Apple's dates begin. */
const CORE_DATA_EPOCH_SECONDS = 978_307_200;
const WIDTHS: readonly number[] = [1, 2, 4, 8];

export function parseBinaryPlist(input: unknown): PlistValue {
  const isPlist =
    input instanceof Uint8Array &&
    input.length >= HEADER.length + TRAILER_BYTES &&
    Buffer.from(input.subarray(0, HEADER.length)).toString('latin1') === HEADER;
  if (!isPlist) throw invalid('Not a binary property list.');
  const bytes = Buffer.from(input.buffer, input.byteOffset, input.length);

  const trailer = bytes.length - TRAILER_BYTES;
  const [offsetSize, referenceSize] = [bytes[trailer + 6]!, bytes[trailer + 7]!];
  const [objectCount, topObject, table] = [8, 16, 24].map((at) =>
    readUnsigned(bytes, trailer + at, 8, bytes.length),
  ) as [number, number, number];
  const isSound =
    WIDTHS.includes(offsetSize) &&
    WIDTHS.includes(referenceSize) &&
    topObject < objectCount &&
    table >= HEADER.length &&
    table + objectCount * offsetSize <= trailer;
  if (!isSound) throw invalid('Property list trailer is invalid.');

  const values = new Map<number, PlistValue>();
  const underWay = new Set<number>();
  /**
   * How many bytes may still be read. Objects lie side by side. Those of a file made to exhaust its reader
   * overlap.
   */
  let unread = table;
  const unsigned = (position: number, width: number) => readUnsigned(bytes, position, width, table);

  function decode(reference: number, depth: number): PlistValue {
    const known = values.get(reference);
    if (known !== undefined) return known;
    if (reference >= objectCount) throw invalid('Object reference is out of range.');
    if (underWay.has(reference) || depth > MAX_DEPTH) throw invalid('Property list nesting is invalid.');
    const position = readUnsigned(bytes, table + reference * offsetSize, offsetSize, trailer);
    if (position < HEADER.length || position >= table) throw invalid('Object offset is out of range.');

    underWay.add(reference);
    const value = decodeAt(position, depth);
    underWay.delete(reference);
    values.set(reference, value);
    return value;
  }

  function decodeAt(position: number, depth: number): PlistValue {
    const marker = bytes[position]!;
    const [kind, size] = [marker >> 4, marker & 0x0f];
    const start = position + 1;
    if (marker === 0x00) return null;
    if (marker === 0x08 || marker === 0x09) return marker === 0x09;
    if (kind === 0x1 && size <= 3) return readInteger(start, 2 ** size);
    if (marker === 0x22) return content(start, 4).readFloatBE();
    if (marker === 0x23) return content(start, 8).readDoubleBE();
    if (marker === 0x33) return new Date((content(start, 8).readDoubleBE() + CORE_DATA_EPOCH_SECONDS) * 1000);
    if (kind === 0x8) return { UID: unsigned(start, size + 1) };
    if (kind === 0x4) return sized(start, size, 1).data;
    if (kind === 0x5) return sized(start, size, 1).data.toString('latin1');
    if (kind === 0x6)
      return Buffer.from(sized(start, size, 2).data)
        .swap16()
        .toString('utf16le');
    if (kind === 0xa) return references(sized(start, size, referenceSize), depth);
    if (kind === 0xd) {
      const { count, data } = sized(start, size, 2 * referenceSize);
      const middle = count * referenceSize;
      const keys = references({ count, data: data.subarray(0, middle) }, depth);
      if (!keys.every((key) => typeof key === 'string')) throw invalid('Dictionary key is not a string.');
      const entries = references({ count, data: data.subarray(middle) }, depth);
      return Object.fromEntries(keys.map((key, index) => [key, entries[index]!]));
    }
    throw invalid('Property list object type is not supported.');
  }

  /** Reads an integer. Only the widest ones have a sign. */
  function readInteger(position: number, width: number): number {
    return width === 8 ? Number(content(position, 8).readBigInt64BE()) : unsigned(position, width);
  }

  function references({ count, data }: { count: number; data: Buffer }, depth: number): PlistValue[] {
    return Array.from({ length: count }, (_, index) =>
      decode(readUnsigned(data, index * referenceSize, referenceSize, data.length), depth + 1),
    );
  }

  /** Reads the units behind a marker, which tells how many there are. Fifteen means that an integer before them tells. */
  function sized(position: number, size: number, unitBytes: number): { count: number; data: Buffer } {
    if (size < 0x0f) return { count: size, data: content(position, size * unitBytes) };
    const marker = content(position, 1)[0]!;
    if (marker >> 4 !== 0x1) throw invalid('Object length is invalid.');
    const width = 2 ** (marker & 0x0f);
    const count = unsigned(position + 1, width);
    return { count, data: content(position + 1 + width, count * unitBytes) };
  }

  function content(position: number, length: number): Buffer {
    unread -= length;
    if (position + length > table || unread < 0) throw invalid('Object extends past its data.');
    return bytes.subarray(position, position + length);
  }

  return decode(topObject, 0);
}

function readUnsigned(bytes: Buffer, position: number, width: number, limit: number): number {
  if (!WIDTHS.includes(width)) throw invalid('Property list integer size is invalid.');
  if (position < 0 || position + width > limit) throw invalid('Property list value is truncated.');
  if (width < 8) return bytes.readUIntBE(position, width);
  const value = bytes.readBigUInt64BE(position);
  if (value > Number.MAX_SAFE_INTEGER) throw invalid('Property list value is too large.');
  return Number(value);
}

const invalid = (message: string) => codedError('EPLIST', message);
