import { expect, test } from 'vitest';
import { nameOfItem } from './name-of-item.ts';

const start = { dateTime: '2027-01-02T10:00:00Z' };
const headers = [{ name: 'Subject', value: 'Offer' }];

test.each([
  ['/calendars/primary/events/e2?sendUpdates=all', 'Tea, 2027-01-02T10:00:00Z'],
  ['/rest/api/3/issue/WEB-7/comment', 'Login fails'],
  ['/gmail/v1/users/me/messages/m1/trash', 'Offer'],
  ['/calendars/primary/events/e3', undefined],
])('%s changes %s', (path, name) => {
  const read = [
    {
      data: {
        items: [
          { id: 'e1', summary: 'Lunch' },
          { id: 'e2', summary: 'Tea', start },
        ],
      },
    },
    { data: { issues: [{ id: '10007', key: 'WEB-7', fields: { summary: 'Login fails' } }] } },
    { data: { id: 'm1', payload: { headers } } },
    null,
  ];
  expect(nameOfItem(path, read)).toBe(name);
});
