import { expect, test } from 'vitest';

import { localTime, withOffsetOfItsDay } from './local-time.ts';

test.each([
  [300, '2026-12-27T20:04:35-05:00'],
  [-330, '2026-12-28T06:34:35+05:30'],
])('the time on a clock that is %d minutes behind', (minutes, time) => {
  const now = Object.assign(new Date('2026-12-28T01:04:35Z'), { getTimezoneOffset: () => minutes });
  expect(localTime(now)).toBe(time);
});

test.each([
  ['after the clocks change', '2027-07-03T10:00:00+01:00', '2027-07-03T10:00:00+02:00'],
  ['before they do', '2027-02-03T10:00:00+01:00', '2027-02-03T10:00:00+01:00'],
  ['elsewhere', '2027-07-03T10:00:00-05:00', '2027-07-03T10:00:00-05:00'],
  ['in UTC', '2027-07-03T10:00:00Z', '2027-07-03T10:00:00Z'],
  ['that is none', '2027-07-99T10:00:00+01:00', '2027-07-99T10:00:00+01:00'],
])('a time %s, written in Vienna in winter', (_, written, meant) => {
  expect(withOffsetOfItsDay(written, new Date('2027-01-01T12:00:00Z'), 'Europe/Vienna')).toBe(meant);
});
