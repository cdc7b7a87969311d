import { expect, test } from 'vitest';
import { isPlainNo } from './plain-no.ts';

test.each([
  ['Don’t send it', true],
  ['Don’t forget the milk', false],
  ['No problem', false],
])('"%s" gives up what waits: %s', (message, isNo) => {
  expect(isPlainNo(message)).toBe(isNo);
});
