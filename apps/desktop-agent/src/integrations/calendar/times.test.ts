import { expect, test } from 'vitest';

import { meetingJoinUrlFromText } from '#shared/web/meeting-links.ts';
import { googleCalendarInvitationReview } from './invite-plan.ts';
import { calendarMeetingEndMinutes } from './meetings.ts';
import { googleCalendarDayBounds } from './zoned-time.ts';

const review = (changes: object) =>
  googleCalendarInvitationReview({
    draft: {
      title: 'Review',
      attendees: 'a@b.org',
      startsAt: '2025-03-14 09:30',
      durationMinutes: 30,
      ...changes,
    },
  });

test.each([
  ['America/New_York', '2025-03-09T15:00Z', '2025-03-09T05:00', '2025-03-10T04:00'],
  ['America/New_York', '2025-11-02T15:00Z', '2025-11-02T04:00', '2025-11-03T05:00'],
  // Midnight itself is skipped, and comes twice.
  ['America/Santiago', '2025-09-07T15:00Z', '2025-09-07T04:00', '2025-09-08T03:00'],
  ['America/Havana', '2025-11-02T15:00Z', '2025-11-02T04:00', '2025-11-03T05:00'],
  ['Pacific/Auckland', '2025-12-31T12:00Z', '2025-12-31T11:00', '2026-01-01T11:00'],
])('a day in %s around %s', (zone, now, begin, end) => {
  expect(googleCalendarDayBounds(0, zone, Date.parse(now))).toMatchObject({
    timeMin: `${begin}:00.000Z`,
    timeMax: `${end}:00.000Z`,
  });
});

test.each([
  ['3/14/25 2:30 PM', '2025-03-14T13:30:00.000Z'],
  ['3/14/2025 2:30:00 pm', '2025-03-14T13:30:00.000Z'],
  ['2024-02-29 12:00 AM', '2024-02-28T23:00:00.000Z'],
  ['2025-03-14T09:30Z', '2025-03-14T09:30:00Z'],
  ['2025-03-14T09:30:00+0530', '2025-03-14T09:30:00+05:30'],
  ['2025-02-29 09:00', undefined],
  ['2025-03-14 13:00 PM', undefined],
  ['tomorrow at 3pm', undefined],
])('the start %s in Oslo', (startsAt, expected) => {
  expect(review({ startsAt, timeZone: 'Europe/Oslo' })?.startsAt).toBe(expected);
});

test('guests, duration and zone of a draft', () => {
  expect(
    review({ attendees: ['a@b.org; "Doe, Cy" <c@d.org>', 'Cy Doe <C@D.org>'], durationMinutes: '45' }),
  ).toMatchObject({
    attendees: ['a@b.org', 'C@D.org'],
    durationMinutes: 45,
  });
  expect(review({ startsAt: '2025-03-14 09:30 (Asia/Calcutta)' })?.timeZone).toBe('Asia/Kolkata');
  for (const fault of [
    { attendees: 'a@b.org, Bob' },
    { attendees: 'a@b.org Bob <c@d.org>' },
    { durationMinutes: 30.5 },
    { durationMinutes: 1441 },
    { title: ' ' },
  ]) {
    expect(review(fault)).toBeNull();
  }
});

test.each([
  [1380, null, '11pm – 1am, Party', 1500],
  [1380, 30, '', 1470],
  [540, null, '9 to 10:15am', 615],
  [540, null, 'Stand-up', 540],
])('the end of an entry at %d, %s, "%s"', (startMinutes, endMinutes, raw, end) => {
  expect(calendarMeetingEndMinutes({ startMinutes, endMinutes, raw })).toBe(end);
});

test.each([
  ['Join (meet.google.com/abc-defg-hij).', 'https://meet.google.com/abc-defg-hij'],
  ['https://example.com/ https://www.google.com/url?q=https://acme.zoom.us/j/1', 'https://acme.zoom.us/j/1'],
  ['https://zoom.us.example.com/j/1 notzoom.us/j/1 http://zoom.us/j/1', null],
])('the join link in "%s"', (text, link) => {
  expect(meetingJoinUrlFromText(text)).toBe(link);
});
