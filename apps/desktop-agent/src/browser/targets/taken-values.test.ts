import { expect, test } from 'vitest';

import { withValuesAsTaken } from './taken-values.ts';

const listed = (...labels: string[]) => labels.map((label, index) => ({ label, value: String(index) }));
const lists = [
  { target: 'e1', options: listed('Choose', 'Adult', 'Student') },
  { target: 'e2', options: listed('IT', 'It') },
  { target: 'e3', options: null },
  { target: 'e4', options: null, type: 'time' },
];

test.each([
  ['e1', 'student', 'Student'],
  ['e1', '2', '2'],
  ['e1', 'Family', 'Family'],
  ['e2', 'it', 'it'],
  ['e3', 'student', 'student'],
  ['e3', '2:30 pm', '2:30 pm'],
  ['e4', '2:30 pm', '14:30'],
  ['e4', '12 a.m.', '00:00'],
  ['e4', '14:30 pm', '14:30 pm'],
])('the field %s takes "%s" as "%s"', (target, value, option) => {
  const calls = (chosen: string) => [
    { target, values: [chosen], text: chosen },
    {
      fields: [
        { target, value: chosen },
        { target: 'e9', value: 'student' },
      ],
    },
    { actions: [{ arguments: JSON.stringify({ target, values: [chosen] }) }] },
  ];
  const read = calls(value).map((call) => JSON.parse(withValuesAsTaken(JSON.stringify(call), lists)));
  expect(read).toEqual(calls(option));
});
