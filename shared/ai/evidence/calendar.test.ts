import { expect, test } from 'vitest';

import { projectCalendarBrowserMeetings, validCalendarBrowserFacts } from './calendar-meetings.ts';
import { validateCalendarQuery } from './calendar-query.ts';

const events = [
  { id: 'event-0', text: '10:00 to 9:00, Team sync' },
  { id: 'event-1', text: 'Lunch' },
];
const facts = { date: '2024-02-29', timeZone: 'Asia/Kolkata', events };

test.each([
  ['a leap day', facts, true],
  ['no events', { ...facts, events: [] }, true],
  ['a day that never was', { ...facts, date: '2024-02-30' }, false],
  ['another way to write a day', { ...facts, date: '2024-2-3' }, false],
  ['a zone nobody lives in', { ...facts, timeZone: 'Mars/Olympus' }, false],
  [
    'too many events',
    { ...facts, events: Array.from({ length: 101 }, (_, id) => ({ id: `${id}`, text: 'a' })) },
    false,
  ],
  ['the same event twice', { ...facts, events: [events[0], events[0]] }, false],
  ["the page's own ids", { ...facts, events: [{ ...events[0], providerId: 'x' }] }, false],
])('facts with %s are valid: %#', (_, value, expected) => {
  expect(validCalendarBrowserFacts(value)).toBe(expected);
});

const sync = { id: 'event-0', title: 'Team sync', startMinutes: 600, endMinutes: 540 };
const lunch = { id: 'event-1', title: 'Lunch', startMinutes: null, endMinutes: null };

test('meetings are those of the page', () => {
  const meetings = [{ ...sync, attendees: ['Ada'] }, lunch];
  expect(projectCalendarBrowserMeetings({ meetings }, events)).toEqual([sync, lunch]);
  expect(() => projectCalendarBrowserMeetings({}, events)).toThrow('Invalid Calendar evidence result.');
});

test.each([
  { ...sync, title: 'team sync' },
  { ...sync, id: 'event-2' },
  { ...sync, startMinutes: 1440 },
  { ...sync, startMinutes: null },
  { id: 'event-0', title: 'Team sync', startMinutes: 600 },
  lunch,
])('one meeting that the page does not hold spoils the answer: %j', (meeting) => {
  expect(() => projectCalendarBrowserMeetings({ meetings: [lunch, meeting] }, events)).toThrow(
    'Calendar result is not bound to captured evidence.',
  );
});

test('a question names its days', () => {
  expect(validateCalendarQuery({ scope: 'day', dayOffset: 0, purpose: 'task' })).toEqual({
    scope: 'day',
    dayOffset: 0,
  });
  for (const wrong of [
    { scope: 'week', dayOffset: 0 },
    { scope: 'day', dayOffset: 31 },
    { scope: 'day', dayOffset: '1' },
  ]) {
    expect(() => validateCalendarQuery(wrong)).toThrow(
      'Explicit calendar scope and day offset are required.',
    );
  }
});
