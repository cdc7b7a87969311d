import { expect, test } from 'vitest';

import { toolLines } from './tool-lines.ts';

const keys = [...'abcdefghijklmnopqrstuvwxyz'];

test.each<[object, string]>([
  [{ id: { type: 'string', description: 'From\n  list_notes.' } }, 'id: (From list_notes.)'],
  [
    { size: { type: 'integer', maximum: 9 }, on: { type: 'string', format: 'date' } },
    'size?: integer up to 9, on?: date',
  ],
  [{ notify: { type: 'boolean', default: true } }, 'notify?: boolean by default true'],
  [
    { tags: { type: 'array', items: {}, default: [] }, notes: { default: '' }, due: { default: null } },
    'tags?: [anything, …] by default [], notes?: anything by default "", due?: anything',
  ],
  [{ key: { enum: ['Enter', ...keys] } }, 'key?: "Enter" | a letter or digit'],
  [
    {
      rows: {
        type: 'array',
        items: { type: 'object', properties: { a: {}, b: { enum: [1, 2] } }, required: ['a'] },
      },
    },
    'rows?: [{a: anything, b?: 1 | 2}, …]',
  ],
  [
    {
      days: { type: 'object', additionalProperties: { properties: { open: { type: 'string' } } } },
      at: { type: 'integer', minimum: Number.MIN_SAFE_INTEGER, maximum: Number.MAX_SAFE_INTEGER },
    },
    'days?: {any name: {open?}, …}, at?: integer',
  ],
  // What a line cannot say stays as it is.
  [{ to: { oneOf: [{ type: 'null' }, { const: 1 }] } }, 'to?: {"oneOf":[{"type":"null"},{"const":1}]}'],
])('arguments %j are told as {%s}', (properties, told) => {
  const tool = { name: 'do', description: 'Does it.', inputSchema: { properties, required: ['id'] } };
  expect(toolLines([tool])).toBe(`- do {${told}}: Does it.`);
});

test('arguments that are alternatives are told as they are', () => {
  const inputSchema = { type: 'object', oneOf: [{ properties: { day: {} } }, { properties: { shop: {} } }] };
  expect(toolLines([{ name: 'redirect', inputSchema }])).toBe(`- redirect ${JSON.stringify(inputSchema)}`);
});

test('a choice between records is told in the same way when our own words explain it', () => {
  const name = { type: 'string' };
  const option = {
    oneOf: [
      { properties: { role: { enum: ['option', 'gridcell'] }, name }, required: ['role', 'name'] },
      { properties: { match: { enum: ['text'] }, name }, required: ['match', 'name'] },
    ],
  };
  const tool = { name: 'pick', inputSchema: { properties: { option } } };
  expect(toolLines([tool], { pick: 'Picks it.' })).toBe(
    '- pick {option?: {role: "option" | "gridcell", name} or {match: "text", name}}: Picks it.',
  );
});
