/*
 * Checks when an agenda that was loaded stops being served from memory: at its expiry and on a
 * change of account.
 */
import { expect, onTestFinished, test, vi } from 'vitest';

import { createCalendarDays } from './calendar-days.ts';

test('a kept agenda is gone once its selection has expired, or when it is another account’s', async () => {
  // Only `Date` is faked, so promises and timers run as usual.
  vi.useFakeTimers({ now: new Date(2030, 0, 1, 12), toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const agenda = { ok: true, action: 'get_calendar_meetings', meetings: [] };
  const json = async () => ({ ...agenda, selection: { expiresAt: Date.now() + 1000 } });
  const apiRequest = async () => ({ ok: true, json });
  const days = createCalendarDays({ apiRequest, savedAppUrls: () => [] } as never);

  await days.fetchDay(0);
  expect(days.cached(0)).toMatchObject(agenda);
  // Now equals `expiresAt`, and an agenda needs an expiry later than now.
  vi.setSystemTime(Date.now() + 1000);
  expect(days.cached(0)).toBeNull();

  await days.fetchDay(0);
  days.useAccount('bob@example.com');
  expect(days.cached(0)).toBeNull();
});
