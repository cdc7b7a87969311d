import { expect, test } from 'vitest';

import { namesOfIds, recordsBefore } from './names-of-ids.ts';

test('an id with more digits than a number holds is named, and its record is known once it is gone', () => {
  const event = (id: string, more = '') => `{"id":${id},"title":"Lunch ${id.at(-1)}"${more}}`;
  const read = (result: string) => ({ tool: 'read', arguments: {}, result });
  const transcript = [
    read(`[${event('9007199254740997')},${event('9007199254740999')}]`),
    read(event('9007199254740999', ',"start":"12:30","guests":["Jo"]')),
    read(event('9007199254740999', ',"start":"13:30","guests":["Jo"]')),
    read(`[${event('9007199254740999')}]`),
  ];
  const body = { id: '9007199254740999' };
  expect(namesOfIds(body, transcript)).toEqual([{ id: body.id, name: 'Lunch 9' }]);
  expect(recordsBefore(body, transcript).map((record) => JSON.parse(record))).toEqual([
    { id: body.id, title: 'Lunch 9', start: '13:30', guests: ['Jo'] },
  ]);
});

test('of a long record all but its longest members is known once it was changed', () => {
  const record = { id: 7, name: 'Ola', notes: 'Paid. '.repeat(900), phone: '555 0101' };
  const transcript = [{ tool: 'read', arguments: {}, result: JSON.stringify(record) }];
  expect(recordsBefore({ id: 7 }, transcript)).toEqual([
    '{"id":7,"name":"Ola","phone":"555 0101"} without its notes',
  ]);
});
