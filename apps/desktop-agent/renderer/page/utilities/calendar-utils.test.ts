/*
 * Checks which links count as meetings, when one can be joined, and which meetings are still
 * listed. Times are passed in as fixed dates, so the results don't depend on the clock.
 */
import { expect, test } from 'vitest';
import {
  isAllowedMeetingHost,
  isMeetingJoinWindow,
  meetingJoinUrl,
  upcomingCalendarMeetings,
} from './calendar-utils.ts';

/**
 * Built in local time, as the code reads local hours; months count from zero, so 4 is May.
 */
const at = (hours: number, minutes: number) => new Date(2026, 4, 12, hours, minutes);

// 'notzoom.us' and 'zoom.us.example.com' rule out a plain search for the name at the end or at the
// start.
test.each([
  ['www.Meet.google.com', true],
  ['us02web.zoom.us', true],
  ['acme.webex.com', true],
  ['notzoom.us', false],
  ['zoom.us.example.com', false],
  ['google.com', false],
])('%s hosts meetings: %s', (host, allowed) => expect(isAllowedMeetingHost(host)).toBe(allowed));

test('only a secure link to a known service can be joined', () => {
  expect(meetingJoinUrl({ joinUrl: ' https://meet.google.com/abc ' })).toBe('https://meet.google.com/abc');
  expect(meetingJoinUrl({ joinUrl: 'http://meet.google.com/abc' })).toBe('');
  expect(meetingJoinUrl({ joinUrl: 'https://example.com/abc' })).toBe('');
  expect(meetingJoinUrl({})).toBe('');
});

test('a meeting can be joined from ten minutes before to ten minutes after, on its day', () => {
  // The meeting runs from minute 840 to 870, so the window is 830 to 880. Both ends belong to it:
  // 13:50 is 830 and 14:40 is 880.
  const meeting = { startMinutes: 14 * 60, endMinutes: 14 * 60 + 30 };
  expect(isMeetingJoinWindow(meeting, true, at(13, 49))).toBe(false);
  expect(isMeetingJoinWindow(meeting, true, at(13, 50))).toBe(true);
  expect(isMeetingJoinWindow(meeting, true, at(14, 40))).toBe(true);
  expect(isMeetingJoinWindow(meeting, true, at(14, 41))).toBe(false);
  expect(isMeetingJoinWindow(meeting, false, at(14, 0))).toBe(false);
  expect(isMeetingJoinWindow({}, true, at(14, 0))).toBe(false);
});

test('shows what is still to come, in order, and keeps what has just ended', () => {
  const over = { id: 'over', startMinutes: 480, endMinutes: 500 };
  const justOver = { id: 'just over', startMinutes: 500, endMinutes: 590 };
  const next = { id: 'next', startMinutes: 660, endMinutes: 690 };
  const unknown = { id: 'unknown' };
  const meetings: { id: string; startMinutes?: number; endMinutes?: number }[] = [
    unknown,
    next,
    over,
    justOver,
  ];
  // Ten o'clock is minute 600, and a window of 15 keeps what ended at 585 or later: 590 stays, 500
  // goes. The meeting without times stays too and sorts last.
  const ids = (isToday: boolean) =>
    upcomingCalendarMeetings(meetings, isToday, at(10, 0), 15).map(({ id }) => id);
  expect(ids(true)).toEqual(['just over', 'next', 'unknown']);
  expect(ids(false)).toEqual(['over', 'just over', 'next', 'unknown']);
});

// 1441 is one minute more than a day. The window is checked before the meetings, so even an empty
// list throws.
test.each([1441, 2.5, -1, Number.NaN])('refuses the promotion window %d', (window) => {
  expect(() => upcomingCalendarMeetings([], true, at(10, 0), window)).toThrow(
    expect.objectContaining({
      code: 'PRODUCT_POLICY_UNAVAILABLE',
      message: 'Refresh Calendar selection settings and try again.',
    }),
  );
});
