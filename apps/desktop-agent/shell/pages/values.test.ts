import { expect, test } from 'vitest';
import { values } from './values.ts';

test.each([
  ['plain records', { a: [1, 'two', null, true], b: { c: '' } }],
  ['nothing, as a value and inside', [undefined, { a: undefined }]],
  ['numbers that JSON lacks', [Number.NaN, Number.POSITIVE_INFINITY, -0, 12345678901234567890n]],
  ['dates and bytes', [new Date(5), new Uint8Array([0, 255, 7])]],
  ['maps and sets', [new Map([['a', new Date(5)]]), new Set([undefined])]],
  ['records that look like marked values', { $: 'bytes', value: 'AAAA' }],
  ['a record that looks like a wrapped one', { $: 'record', value: { $: 'undefined' } }],
])('%s arrive as what they were', (_, value) => {
  expect(values.decode(values.encode(value))).toStrictEqual(value);
});

test('part of a buffer arrives without the rest of it', () => {
  const part = new Uint8Array([1, 2, 3, 4]).subarray(1, 3);
  expect(values.decode(values.encode(part))).toEqual(new Uint8Array([2, 3]));
});

test('an error keeps its name and message', () => {
  expect(values.decode(values.encode(new RangeError('Too far.')))).toMatchObject({
    name: 'RangeError',
    message: 'Too far.',
  });
});

test('what cannot be sent is refused rather than lost', () => {
  expect(() => values.encode({ run: () => {} })).toThrow('function');
});
