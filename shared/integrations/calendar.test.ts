import { expect, test } from 'vitest';

import { wholeDaysInWords } from './calendar.ts';

test.each([
  ['2027-01-01T00:00+01:00', '2027-01-02T00:00+01:00', 'Jan 1, 2027, all day'],
  // Summer time begins on the second day.
  ['2027-03-27T00:00+01:00', '2027-03-29T00:00+02:00', 'Mar 27 – 28, 2027, all day'],
  ['2027-01-01T00:00+01:00', '2027-01-01T09:00+01:00', ''],
  ['2027-01-01T00:00Z', '2027-01-02T00:00Z', ''],
  ['soon', '', ''],
])('from %s to %s is "%s"', (startsAt, endsAt, words) => {
  const busy = { startsAt, endsAt };
  for (const told of [
    wholeDaysInWords(busy, 'Europe/Berlin', 'en'),
    wholeDaysInWords({ ...busy, timeZone: 'Europe/Berlin' }, 'Asia/Tokyo', 'en'),
  ])
    expect(told.replace(/\s/g, ' ')).toBe(words);
});
