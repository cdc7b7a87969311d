import { expect, test } from 'vitest';

import { createTextMeasures } from './text-measures.in-page.ts';

const { differences } = createTextMeasures();

test.each([
  [
    'a word in each of two lines',
    'Me goes.\nSame.\nTeh end.',
    'I go.\nSame.\nThe end.',
    ['Me', 'goes', 'Teh'],
  ],
  ['a word that is too many', 'very very good', 'very good', ['very ']],
  ['a line between', 'One.\nThree.', 'One.\nTwo.\nThree.', ['One.']],
  ['a line less', 'One.\nTwo.\nThree.', 'One.\nThree.', ['One.\nTwo.']],
  ['a new first line', 'One.', 'Dear Ada,\n\nOne.', ['One.']],
  ['beside a blank line', 'One.\n\nTwo.', 'One.\n\n\nTwo.', ['One.\n\nTwo.']],
  ['nothing', 'One.\nTwo.', 'One.\nTwo.', []],
])('what differs is found and leads from one text to the other: %s', (_, before, after, stretches) => {
  const found = differences(before, after);
  expect(found.map(({ start, end }) => before.slice(start, end))).toEqual(stretches);
  const rebuilt = found.reduceRight(
    (text, { start, end, newStart, newEnd }) =>
      text.slice(0, start) + after.slice(newStart, newEnd) + text.slice(end),
    before,
  );
  expect(rebuilt).toBe(after);
});
