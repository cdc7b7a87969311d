/*
 * Tries the display check on whole input schemas, from both sides of its limits. Accepted schemas
 * must come back as the same object, and refused ones all give one message, so a refusal doesn't
 * show which rule it broke. Each refused case therefore departs from a valid schema in a single
 * point.
 */
import { expect, test } from 'vitest';

import { validateWorkflowInputDisplay } from './workflow-input-display.ts';

/**
 * The longest name allowed: a letter and 79 more characters. One further letter is refused below.
 */
const name = 'a'.repeat(80);
const options = [
  { value: 'a', label: 'A' },
  { value: 'b', label: 'B' },
];
/**
 * Valid only as a whole and under schemaVersion 2; the refused cases take away the version, the
 * provider or the format in turn.
 */
const connection = { type: 'string', format: 'publishing-connection', connectionProvider: 'wordpress' };
/**
 * The others come last, so they can replace the empty required list as well as add members.
 */
const schemaOf = (properties: object, others: object = {}) => ({
  type: 'object',
  properties,
  required: [],
  ...others,
});
const fields = (count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`f${index}`, { type: 'string' }]));

test.each([
  schemaOf({}),
  schemaOf(fields(20), { schemaVersion: null, required: ['f0', 'f19'] }),
  schemaOf({ [name]: { type: 'string', format: 'uri', title: '', default: 'x'.repeat(8_000) } }),
  schemaOf({ a: { type: 'integer', minimum: -1, default: -1 } }),
  schemaOf({ a: { type: 'array', options, minItems: 2, default: ['b', 'a'] } }),
  schemaOf({ a: { type: 'string', enum: ['x', 'y'], default: 'y' } }, { schemaVersion: 2 }),
  schemaOf({ a: connection }, { schemaVersion: 2 }),
])('accepts and returns schema %#', (schema) => {
  // toBe compares identity, so returning a copy would fail here.
  expect(validateWorkflowInputDisplay(schema)).toBe(schema);
});

// Cases without a schemaVersion count as version 1, which is why enum and the connection are
// refused there. 2 ** 53 is the first whole number past the safe range.
test.each([
  { type: 'object', properties: {} },
  schemaOf({}, { schemaVersion: 3 }),
  schemaOf({}, { title: 'x' }),
  schemaOf({}, { required: ['a'] }),
  schemaOf(fields(2), { required: ['f0', 'f0'] }),
  schemaOf(fields(21)),
  schemaOf({ [`${name}a`]: { type: 'string' } }),
  schemaOf({ '1st': { type: 'string' } }),
  schemaOf({ a: { title: 'A' } }),
  schemaOf({ a: { type: 'string', placeholder: 'x' } }),
  schemaOf({ a: { type: 'string', title: 'x'.repeat(161) } }),
  schemaOf({ a: { type: 'string', enum: ['x'] } }),
  schemaOf({ a: connection }),
  schemaOf({ a: { ...connection, connectionProvider: undefined } }, { schemaVersion: 2 }),
  schemaOf({ a: { ...connection, format: 'uri' } }, { schemaVersion: 2 }),
  schemaOf({ a: { type: 'string', enum: ['x'], format: 'uri' } }, { schemaVersion: 2 }),
  schemaOf({ a: { type: 'string', enum: ['x', 'x'] } }, { schemaVersion: 2 }),
  schemaOf({ a: { type: 'string', enum: ['x'], default: 'y' } }, { schemaVersion: 2 }),
  schemaOf({ a: { type: 'integer', format: 'email' } }),
  schemaOf({ a: { type: 'integer', minimum: 1, default: 0 } }),
  schemaOf({ a: { type: 'integer', default: 2 ** 53 } }),
  schemaOf({ a: { type: 'array' } }),
  schemaOf({ a: { type: 'array', options, minItems: 3 } }),
  schemaOf({ a: { type: 'array', options, default: ['c'] } }),
  schemaOf({ a: { type: 'array', options, default: ['a', 'a'] } }),
  schemaOf({ a: { type: 'array', options: [...options, { value: 'a', label: 'C' }] } }),
])('refuses schema %#', (schema) => {
  expect(() => validateWorkflowInputDisplay(schema)).toThrow('Unsupported workflow input display schema.');
});
