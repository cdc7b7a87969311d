/*
 * Builds a conversation longer than the limit and checks that an early exchange survives when the
 * newest request is about it, and that otherwise just the tail remains.
 */
import { expect, test } from 'vitest';

import { latestMessages } from './latest-messages.ts';

const dishes = ['Chickpea curry', ...Array.from({ length: 14 }, (_, at) => `Soup number ${at}`)];
/**
 * Fifteen dishes and the saving give 32 messages, so the curry at 0 and 1 lies outside the last
 * 20.
 */
const said = [
  ...dishes.flatMap((dish) => [
    { role: 'user', text: `How do I make this: ${dish}?` },
    { role: 'assistant', text: `${dish}: chop, fry and stir.` },
  ]),
  { role: 'user', text: 'Save the chickpea curry recipe' },
  { role: 'assistant', text: 'Created chickpea curry.txt.' },
];

test.each([
  ['Save the chickpea curry recipe as curry.txt', 0],
  ['Thanks! And a cake?', 11],
])(
  'after many exchanges "%s" is told with what it is about, and else with what was said last',
  (text, first) => {
    const told = latestMessages([...said, { role: 'user', text }], 20);
    expect(told).toHaveLength(20);
    // Without a match, 33 messages cut to 20 start at 13.
    expect(told.slice(0, 2)).toEqual(first === 0 ? said.slice(0, 2) : said.slice(13, 15));
    expect(told.at(-1)?.text).toBe(text);
    // An application may tell the request by itself.
    expect(latestMessages(said, 19, text)).toEqual(told.slice(0, -1));
  },
);
