import { expect, test } from 'vitest';

import { isTimeZoneName } from './time-zone.ts';

test.each([
  ['Europe/London', true],
  ['America/Argentina/Ushuaia', true],
  ['UTC', true],
  // The platform would take these for Bangladesh and Alaska.
  ['BST', false],
  ['AST', false],
  ['Europe/Nowhere', false],
  ['', false],
])('whether "%s" names one time zone: %s', (name, isOne) => {
  expect(isTimeZoneName(name)).toBe(isOne);
});
