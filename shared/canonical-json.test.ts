import { expect, test } from 'vitest';

import { canonicalJson, sortedNames, sortedNamesAfterIndices } from './canonical-json.ts';

test('writes members in either order, and lists as they are', () => {
  const value = { b: [3, { é: 1, z: 2, Z: 3 }], a: { a: 1, 10: 2, 9: 3, '09': 4, 4294967295: 5 } };
  const nested = '"b":[3,{"Z":3,"z":2,"é":1}]';
  expect(canonicalJson(value, sortedNames)).toBe(
    `{"a":{"09":4,"10":2,"4294967295":5,"9":3,"a":1},${nested}}`,
  );
  expect(canonicalJson(value, sortedNamesAfterIndices)).toBe(
    `{"a":{"9":3,"10":2,"09":4,"4294967295":5,"a":1},${nested}}`,
  );
});

test('escapes only what JSON must, and writes numbers at their shortest', () => {
  const value = [
    '"\\/é\u2028\u007f',
    '\b\t\n\f\r\u0001\u001f',
    '\ud83d',
    1e21,
    1e20,
    0.1,
    -0,
    1.0,
    null,
    true,
  ];
  expect(canonicalJson(value, sortedNames)).toBe(
    '["\\"\\\\/é\u2028\u007f","\\b\\t\\n\\f\\r\\u0001\\u001f","\\ud83d",1e+21,100000000000000000000,0.1,0,1,null,true]',
  );
});
