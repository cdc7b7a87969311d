import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';

import { parseBinaryPlist } from './binary-plist.ts';

/** Written by another program's library. */
const EVERY_KIND = readFileSync(join(import.meta.dirname, 'fixtures/every-kind.plist'));

const two = (number: number) => [number >> 8, number & 0xff];

/** A list whose objects the test writes byte by byte, the root first. References and offsets take two bytes. */
function write(...objects: readonly number[][]): Buffer {
  const positions = objects.map((_, index) => 8 + objects.slice(0, index).flat().length);
  const trailer = Buffer.alloc(32);
  trailer.set([2, 2], 6);
  trailer.writeBigUInt64BE(BigInt(objects.length), 8);
  trailer.writeBigUInt64BE(BigInt(8 + objects.flat().length), 24);
  return Buffer.concat([
    Buffer.from('bplist00'),
    Buffer.from([...objects.flat(), ...positions.flatMap(two)]),
    trailer,
  ]);
}

function changed(position: number, byte: number): Buffer {
  const copy = Buffer.from(EVERY_KIND);
  copy[copy.length - 32 + position] = byte;
  return copy;
}

test('every kind of value is read', () => {
  const expected = {
    texts: ['', 'plain', 'é', '日本語 '.repeat(10), 'x'.repeat(300)],
    numbers: [0, 1, 255, 256, 65_535, 2 ** 31, 2 ** 40, -1, -(2 ** 40), 1.5, -0.25],
    date: new Date('2024-02-29T12:30:15Z'),
    yes: true,
    no: false,
    bytes: Buffer.from(Array.from({ length: 20 }, (_, index) => index)),
    uid: { UID: 300 },
    many: Array.from({ length: 300 }, (_, index) => index),
    empty: [{}, []],
  };
  const value = parseBinaryPlist(EVERY_KIND) as Record<string, unknown>;
  expect(value).toMatchObject(expected);
  expect(Object.getOwnPropertyDescriptor(value, '__proto__')?.value).toEqual({ own: 'entry' });
});

test.each([
  [EVERY_KIND.subarray(0, 39), 'Not a binary property list.'],
  [Buffer.from(`<?xml version="1.0"?>${' '.repeat(40)}`), 'Not a binary property list.'],
  [EVERY_KIND.subarray(0, -1), /./],
  [changed(6, 3), 'Property list trailer is invalid.'],
  [changed(24, 1), 'Property list value is too large.'],
  [write([0xa1, 0, 0]), 'Property list nesting is invalid.'],
  [write([0xa1, 0, 1]), 'Object reference is out of range.'],
  [write([0xd1, 0, 1, 0, 1], [0x10, 5]), 'Dictionary key is not a string.'],
  [write([0xc1, 0, 0]), 'Property list object type is not supported.'],
  [write([0x5f, 0x51]), 'Object length is invalid.'],
  [write([0x54, 65]), 'Object extends past its data.'],
  [write([0x82, 0, 0, 1]), 'Property list integer size is invalid.'],
])('input %# is refused', (bytes, message) => {
  expect(() => parseBinaryPlist(bytes)).toThrow(
    expect.objectContaining({ code: 'EPLIST', message: expect.stringMatching(message) }),
  );
});

test('lists nest 256 deep and no deeper', () => {
  const nested = (depth: number) =>
    write(...Array.from({ length: depth }, (_, index) => [0xa1, ...two(index + 1)]), [0x09]);
  expect(parseBinaryPlist(nested(256))).toBeInstanceOf(Array);
  expect(() => parseBinaryPlist(nested(257))).toThrow('Property list nesting is invalid.');
});
