import { expect, test } from 'vitest';
import { changedSince } from './changed-since.ts';

const MEETING = 'Meet Ana on Monday at 10';

test.each([
  ['a line that the change alters, too', `milk\nbread\n${MEETING}`, 'milk\nbread\nMeet Ana on Monday at 11'],
  ['a line that the change keeps', `milk\nbread\n${MEETING}`, `milk\nbread\n${MEETING}\neggs`],
])('what somebody else has made of %s is told', (_kind, result, content) => {
  const now = result.replace('Monday', 'Tuesday');
  const read = { arguments: { title: 'Plans' }, result };
  expect(changedSince({ title: 'Plans', content }, read, now)[0]).toEqual({
    line: 'Meet Ana on Tuesday at 10',
    isRemoved: false,
  });
  expect(changedSince({ title: 'Plans', content }, read, result)).toEqual([]);
});

test('a count that changes by itself is nothing that somebody has written', () => {
  const read = { arguments: { title: 'Shopping' }, result: 'Views: 3\n3 eggs\nmilk\nbread' };
  const args = { title: 'Shopping', content: '3 eggs\nmilk\nbread\nrice' };
  expect(changedSince(args, read, read.result.replace('Views: 3', 'Views: 4'))).toEqual([]);
});

test('a line that somebody else has removed is told if the change would put it back', () => {
  const read = { arguments: { title: 'Shopping' }, result: 'eggs\nmilk\nbread\nrice' };
  const put = (content: string) =>
    changedSince({ title: 'Shopping', content }, read, 'eggs\nbread\nrice').map(({ line }) => line);
  expect(put('eggs\nmilk\nbread\nrice\ntea')).toEqual(['milk']);
  expect(put('eggs\nbread\nrice\ntea')).toEqual([]);
});
