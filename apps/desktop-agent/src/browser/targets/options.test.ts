/*
 * Checks that a choice takes its list's spelling only where exactly one label fits, in all three
 * shapes of call: plain values, form fields, and a batch whose arguments are JSON within JSON.
 */
import { expect, test } from 'vitest';

import { withOptionsAsListed } from './options.ts';

const listed = (...labels: string[]) => labels.map((label, index) => ({ label, value: String(index) }));
/**
 * In e2 both labels fold to "it", so neither is picked; e3 has no options to compare with.
 */
const lists = [
  { target: 'e1', options: listed('Choose', 'Adult', 'Student') },
  { target: 'e2', options: listed('IT', 'It') },
  { target: 'e3', options: null },
];

test.each([
  ['e1', 'student', 'Student'],
  ['e1', '2', '2'],
  ['e1', 'Family', 'Family'],
  ['e2', 'it', 'it'],
  ['e3', 'student', 'student'],
])('in the list %s, "%s" is the option "%s"', (target, value, option) => {
  const calls = (chosen: string) => [
    { target, values: [chosen] },
    {
      fields: [
        { target, value: chosen },
        { target: 'e9', value: 'student' },
      ],
    },
    { actions: [{ arguments: JSON.stringify({ target, values: [chosen] }) }] },
  ];
  const read = calls(value).map((call) => JSON.parse(withOptionsAsListed(JSON.stringify(call), lists)));
  expect(read).toEqual(calls(option));
});
