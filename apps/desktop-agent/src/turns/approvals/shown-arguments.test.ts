import { expect, test } from 'vitest';
import { recipientsOf, shownArguments } from './shown-arguments.ts';

test.each([
  ['lists', { to: ['kim@example.com', 'everyone@example.com'] }, 'To: kim@example.com, everyone@example.com'],
  [
    'records',
    { start: { dateTime: '10:00', zone: { name: 'UTC' } } },
    'Start: Date time: 10:00\nZone › Name: UTC',
  ],
  [
    'lists of records',
    { guests: [{ email: 'a@b.test' }, { email: 'c@d.test' }] },
    'Guests: Email: a@b.test\nEmail: c@d.test',
  ],
  ['values', { notify_all: false, 'page.number': 0 }, 'Notify all: No\nPage number: 0'],
  [
    'what is emptied',
    { notes: '', tags: [], owner: null, card: { phone: '', links: {} }, rows: [{}, ''] },
    'Notes: (empty)\nTags: (empty)\nOwner: (empty)\nCard: Phone: (empty)\nLinks: (empty)\nRows: (empty)\n(empty)',
  ],
  [
    'milliseconds and seconds',
    { id: 1799971200000, tasks: [{ due: 1799971200000 }], send_at: 1799971200 },
    expect.stringMatching(
      /^Id: 1799971200000\nTasks: Due: 1799971200000 (\(Jan 1[45], 2027, .+\))\nSend at: 1799971200 \1$/,
    ),
  ],
  [
    'a moment elsewhere',
    { start: { dateTime: '2027-01-15T10:00:00-05:00' }, until: '2027-01-15T10:00' },
    expect.stringMatching(
      /^Start: Date time: 2027-01-15T10:00:00-05:00 \(Jan 1[56], 2027, .+\)\nUntil: 2027-01-15T10:00$/,
    ),
  ],
  ['a call without names', ['a', 'b'], 'Content: a, b'],
])('a person reads %s', (_, body, text) => {
  const { fields, isWhole } = shownArguments(body);
  expect(fields.map(({ label, value }) => `${label}: ${value}`).join('\n')).toEqual(text);
  expect(isWhole).toBe(true);
});

test('names that are data are shown as they are sent', () => {
  const labels = { anyOf: [{ type: 'object', additionalProperties: { type: 'string' } }, { type: 'null' }] };
  const schema = {
    properties: {
      dueDate: {},
      notify: { default: true },
      draft: { default: false },
      tags: { default: [] },
      repeat: { default: 'never' },
      labels,
      place: { $ref: '#/$defs/Place' },
    },
    $defs: { Place: { properties: { postal_code: {} } } },
  };
  const body = { dueDate: 'today', labels: { new_york: 1, iPhone: 2 }, place: { postal_code: '10115' } };
  expect(shownArguments(body, schema).fields).toEqual([
    { label: 'Due date', value: 'today' },
    { label: 'Labels', value: 'new_york: 1\niPhone: 2' },
    { label: 'Place', value: 'Postal code: 10115' },
    // Nobody has said so, but the app does it.
    { label: 'Notify', value: 'Yes' },
    { label: 'Repeat', value: 'never' },
  ]);
});

test('a list without end says how much of it is not shown', () => {
  const { fields, isWhole } = shownArguments({ ids: Array.from({ length: 60 }, (_, id) => id) });
  expect(fields[0]?.value).toMatch(/^0, 1, .*49, and 10 more$/);
  expect(isWhole).toBe(false);
});

test('everybody who gets something is found, and nobody who is removed, made owner or mentioned', () => {
  const body = {
    from: 'me@example.com',
    to: 'a@b.test; Lee, Kim <kim@b.test>',
    ccRecipients: [{ address: 'c@b.test' }],
    event: { attendees: [{ email: 'guest@b.test', organizer: false }] },
    remove_members: ['bob@b.test'],
    remove_guests: 'bob@b.test',
    owner: 'bob@b.test',
    body: 'Ask help@b.test if you can’t come.',
  };
  expect(recipientsOf(body)).toEqual(['a@b.test', 'Lee, Kim <kim@b.test>', 'c@b.test', 'guest@b.test']);
});
