import { expect, test } from 'vitest';
import { formatDuration, formatMeetingDuration, timeToMinutes } from './time-utils.ts';

test.each([
  ['10:30 – 11:15 am', '45 min'],
  ['11 am to 1 pm', '2h'],
  ['9:15-10:45am, room 4', '1h 30m'],
  ['11 to 1 pm', '2h'],
  ['11 pm to 1 am', '2h'],
  ['10:00 – 11:00', ''],
  ['9 am to 10 pm', ''],
  ['no time at all', ''],
])('%j lasts %j', (text, length) => expect(formatMeetingDuration(text)).toBe(length));

test.each([
  [400, '1s'],
  [59_400, '59s'],
  [61_000, '1m 1s'],
  [3_600_000, '60m'],
])('%d ms read as %j', (ms, text) => expect(formatDuration(ms)).toBe(text));

test('noon and midnight are twelve', () => {
  expect(timeToMinutes('12', '', 'AM')).toBe(0);
  expect(timeToMinutes('12', '05', 'pm')).toBe(725);
  expect(timeToMinutes('x')).toBeNaN();
});
