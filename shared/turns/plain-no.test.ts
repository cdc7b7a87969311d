import { expect, test } from 'vitest';
import { callsOff, isPlainNo } from './plain-no.ts';

test.each([
  ['Don’t send it', true],
  ['Don’t forget the milk', false],
  ['No problem', false],
])('"%s" gives up what waits: %s', (message, isNo) => {
  expect(isPlainNo(message)).toBe(isNo);
});

test.each([
  ['Don’t send it, that is the wrong address', true],
  ['Stop! Not to Bob, he is the wrong one', true],
  ['Forget it, I have done that by myself', true],
  ['No, that is the wrong address for him', true],
  ['No need to mention the juice in the mail', false],
  ['Forget the boots in the list for Ben', false],
  ['Cancel the dentist for me as well', false],
  ['Cancel that, please, he is ill', true],
])('"%s" stops what is under way: %s', (message, isOver) => {
  expect(callsOff(message)).toBe(isOver);
});
