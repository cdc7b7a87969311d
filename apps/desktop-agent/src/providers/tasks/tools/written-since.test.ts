import { expect, test } from 'vitest';
import { writtenSince } from './written-since.ts';

const MEETING = 'Meet Ana on Monday at 10';

test.each([
  ['a line that the change alters, too', `milk\nbread\n${MEETING}`, 'milk\nbread\nMeet Ana on Monday at 11'],
  ['a line that the change keeps', `milk\nbread\n${MEETING}`, `milk\nbread\n${MEETING}\neggs`],
])('what somebody else has made of %s is told', (_kind, result, content) => {
  const now = result.replace('Monday', 'Tuesday');
  const read = { arguments: { title: 'Plans' }, result };
  expect(writtenSince({ title: 'Plans', content }, read, now)).toEqual(['Meet Ana on Tuesday at 10']);
  expect(writtenSince({ title: 'Plans', content }, read, result)).toEqual([]);
});

test('a count that changes by itself is nothing that somebody has written', () => {
  const read = { arguments: { title: 'Shopping' }, result: 'Views: 3\n3 eggs\nmilk\nbread' };
  const args = { title: 'Shopping', content: '3 eggs\nmilk\nbread\nrice' };
  expect(writtenSince(args, read, read.result.replace('Views: 3', 'Views: 4'))).toEqual([]);
});
