import { expect, test } from 'vitest';

import { compactJobSearchContext } from './job-search-context.ts';
import { normalizePreferenceItems } from './job-search-preferences.ts';

const limits = { items: 3, itemChars: 8, textChars: 1 };

test.each<[unknown, number | undefined, string[]]>([
  [[' Data  Sci ', 'data sci', 'Pilot', null, 0], undefined, ['Data Sci', 'Pilot']],
  ['Astronaut', undefined, ['Astronau']],
  [{ role: 'x' }, undefined, []],
  [['a', 'b', 'c', 'd'], 2, ['a', 'b']],
  [['a', 'b', 'c', 'd'], 9, ['a', 'b', 'c']],
  [['a', 'b', 'c', 'd'], -1, ['a', 'b', 'c']],
])('tidies the wishes %j', (value, most, expected) => {
  expect(normalizePreferenceItems(value, limits, most)).toEqual(expected);
});

test('keeps the latest of a conversation that fits', () => {
  const said = (text: string) => ({ role: 'user', text, choice: 'search' });
  const conversation = [
    said('first'),
    said('long'.repeat(10)),
    { role: 'system', text: 'x' },
    said('"a"'),
    said('b'),
  ];
  const compact = (budget: object) =>
    compactJobSearchContext(conversation, {
      messages: 12,
      messageChars: 3_000,
      totalChars: 12_000,
      ...budget,
    }).map(({ text }) => text);
  const size =
    JSON.stringify({ role: 'user', text: '"a"' }).length + JSON.stringify({ role: 'user', text: 'b' }).length;

  expect(compact({ messages: 3 })).toEqual(['"a"', 'b']);
  expect(compact({ totalChars: size })).toEqual(['"a"', 'b']);
  expect(compact({ totalChars: size - 1 })).toEqual(['b']);
  expect(compact({ messageChars: 4 })).toEqual(['firs', 'long', '"a"', 'b']);
});
