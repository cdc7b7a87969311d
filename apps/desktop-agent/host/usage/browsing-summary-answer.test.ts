import { expect, test, vi } from 'vitest';

import type { RuntimeRequest } from '#shared/processes/messages.ts';
import { createBrowsingSummaryAnswer } from './browsing-summary-answer.ts';

test('browsing time is summed up for a range that exists', async () => {
  const summarize = vi.fn(async (range: string) => range);
  const answer = createBrowsingSummaryAnswer(() => ({ enabled: true, summarize }));
  const ask = (range: string) =>
    answer['orvan-browsing-activity:summary']({ range } as RuntimeRequest<'orvan-browsing-activity:summary'>);
  expect(await ask('month')).toEqual({ ok: true, enabled: true, summary: 'month' });
  expect(await ask('century')).toEqual({ ok: true, enabled: true, summary: 'week' });
  summarize.mockRejectedValue(new Error('unreadable'));
  expect(await ask('month')).toEqual({ ok: false, error: 'unreadable' });
});
