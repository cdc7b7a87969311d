import { describe, expect, it } from 'vitest';
import { boundedBridgeValue, isValidEnvelope } from './protocol.ts';

const call = { id: '1', version: 1, kind: 'call', namespace: 'orvanBrowser', method: 'open' };
const nested = (levels: number, core: unknown = 'core'): unknown =>
  levels === 0 ? core : [nested(levels - 1, core)];
const record = (keys: number) =>
  Object.fromEntries(Array.from({ length: keys }, (_, index) => [`k${index}`, 1]));

describe('an envelope', () => {
  it.each([
    ['a handshake, whatever else it carries', { id: '1', version: 1, kind: 'handshake', method: 7 }, true],
    ['a call without arguments', call, true],
    ['a version the host does not speak', { ...call, version: 2 }, true],
    ['a version that is a text', { ...call, version: '1' }, false],
    ['a version between two', { ...call, version: 1.5 }, false],
    ['an id of 200 characters', { ...call, id: 'x'.repeat(200) }, true],
    ['an id of 201 characters', { ...call, id: 'x'.repeat(201) }, false],
    ['an empty id', { ...call, id: '' }, false],
    ['an event, which only the host may send', { ...call, kind: 'event' }, false],
    ['a namespace nobody knows', { ...call, namespace: 'toString' }, false],
    ['no method', { ...call, method: '' }, false],
    ['arguments that are no list', { ...call, args: { 0: 'x' } }, false],
    ['as many levels as a saved task may have', { ...call, args: [nested(64)] }, true],
    ['one level more', { ...call, args: [nested(65)] }, false],
    ['a list', [call], false],
    ['nothing', undefined, false],
  ])('%s', (_name, envelope, valid) => {
    expect(isValidEnvelope(envelope)).toBe(valid);
  });

  it('gives the body of a route call the full depth, but not what stands beside it', () => {
    const api = { ...call, namespace: 'api', method: 'POST /api/x' };
    expect(isValidEnvelope({ ...api, args: [{ headers: {}, body: nested(64) }] })).toBe(true);
    expect(isValidEnvelope({ ...api, args: [{ headers: {}, body: nested(65) }] })).toBe(false);
    expect(isValidEnvelope({ ...api, args: [{ headers: nested(64) }] })).toBe(false);
  });
});

describe('a value', () => {
  it.each([
    ['the longest text', 'x'.repeat(18 * 1024 * 1024), true],
    ['a text one too long', 'x'.repeat(18 * 1024 * 1024 + 1), false],
    ['as many bytes as allowed', new Uint8Array(20 * 1024 * 1024), true],
    ['one byte more', new Uint8Array(20 * 1024 * 1024 + 1), false],
    ['10,000 items', Array(10_000).fill(null), true],
    ['one item more', Array(10_001).fill(null), false],
    ['120 keys', record(120), true],
    ['121 keys', record(121), false],
    ['a key of 121 characters', { ['k'.repeat(121)]: 1 }, false],
    ['absent and null inside', [undefined, { a: null }], true],
    ['no number', { a: Number.NaN }, false],
    ['infinity', [Number.POSITIVE_INFINITY], false],
    ['a date', { at: new Date() }, false],
    ['a map', [new Map()], false],
    ['a bare buffer', new ArrayBuffer(1), false],
    ['wider elements', new Uint16Array(1), false],
    ['a function', [() => 1], false],
  ])('%s', (_name, value, bounded) => {
    expect(boundedBridgeValue(value, 0)).toBe(bounded);
  });
});
