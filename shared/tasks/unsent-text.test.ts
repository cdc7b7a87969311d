import { expect, test } from 'vitest';
import { waitingText } from './unsent-text.ts';

test.each([
  ['typed', 'Order it', undefined, 'Order it'],
  [
    'tried again with its files',
    'Order it',
    'Order it\n\nAttached: a.txt · b.txt',
    'Order it\n\n(Attach again: a.txt, b.txt)',
  ],
  ['chosen by its label', 'connection:7', 'Use the work account', 'Use the work account'],
  ['typed with such an end', 'Say:\n\nAttached: a.txt', undefined, 'Say:\n\nAttached: a.txt'],
])('a waiting message that was %s is taken back as it can be sent', (_, message, shown, text) => {
  expect(waitingText(message, shown)).toBe(text);
});
