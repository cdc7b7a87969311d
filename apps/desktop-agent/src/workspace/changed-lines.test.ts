import { expect, test } from 'vitest';
import { changedLines } from './changed-lines.ts';

const numbered = (count: number) => Array.from({ length: count }, (_, index) => String(index + 1));

test.each([
  ['one line', ['5'], ['five'], '@@ 2 @@\n 2\n 3\n 4\n-5\n+five\n 6\n 7\n 8'],
  ['the first line', ['1'], [], '@@ 1 @@\n-1\n 2\n 3\n 4'],
  ['the end', ['20'], ['20', '21'], '@@ 18 @@\n 18\n 19\n 20\n+21'],
])('of a change to %s only that is shown, with what is around it', (_, old, now, shown) => {
  const before = numbered(20);
  const after = before.toSpliced(before.indexOf(old[0] ?? ''), old.length, ...now);
  expect(changedLines(before.join('\n'), after.join('\n'))).toBe(shown);
});

test('changes far from each other have a place each, and what stays between them is no change', () => {
  const after = numbered(40).with(4, 'x').with(29, 'y');
  const shown = changedLines(numbered(40).join('\n'), after.join('\n'));
  expect(shown.match(/^(@@ \d+ @@|[-+].*)$/gm)).toEqual(['@@ 2 @@', '-5', '+x', '@@ 27 @@', '-30', '+y']);
  expect(changedLines('a\nb', 'a\nb')).toBe('');
});

test('a text too long to compare is shown whole, before and after', () => {
  const [before, after] = ['a', 'b'].map((mark) => numbered(2500).map((line) => mark + line));
  const lines = changedLines(before?.join('\n') ?? '', after?.join('\n') ?? '').split('\n');
  expect([lines.length, lines[1], lines.at(-1)]).toEqual([5001, '-a1', '+b2500']);
});
