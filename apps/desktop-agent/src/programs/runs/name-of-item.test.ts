import { expect, test } from 'vitest';
import { nameOfItem } from './name-of-item.ts';

const start = { dateTime: '2027-01-02T10:00:00Z' };
const headers = [
  { name: 'Subject', value: 'Offer' },
  { name: 'From', value: 'Bob <bob@example.com>' },
];
const OFFER = 'Offer, Bob <bob@example.com>';

const OWN_TIME = new Date(start.dateTime).toLocaleString('en', { dateStyle: 'medium', timeStyle: 'short' });

test.each<[string, string, string[]?]>([
  ['/calendars/primary/events/e2?sendUpdates=all', `Tea, ${OWN_TIME}`],
  ['/rest/api/3/issue/WEB-7/comment', 'Login fails'],
  ['/gmail/v1/users/me/messages/m1/trash', OFFER],
  ['/gmail/v1/users/me/messages/batchDelete', `${OFFER}\nand 2 more`, ['m1', 'm2', 'm3']],
  ['/gmail/v1/users/me/drafts/d1', OFFER],
  ['/gmail/v1/users/me/threads/t1/trash', OFFER],
  ['/calendars/primary/events/e3', ''],
])('%s changes %s', (path, name, ids) => {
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
    { data: { id: 'd1', message: { payload: { headers } } } },
    { data: { id: 't1', messages: [{ payload: { headers } }] } },
    null,
  ];
  expect(nameOfItem({ path, body: { ids } }, read)).toBe(name);
});
