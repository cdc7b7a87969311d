import { expect, test } from 'vitest';

import { localTime } from './local-time.ts';

test.each([
  [300, '2026-12-27T20:04:35-05:00'],
  [-330, '2026-12-28T06:34:35+05:30'],
])('the time on a clock that is %d minutes behind', (minutes, time) => {
  const now = Object.assign(new Date('2026-12-28T01:04:35Z'), { getTimezoneOffset: () => minutes });
  expect(localTime(now)).toBe(time);
});
