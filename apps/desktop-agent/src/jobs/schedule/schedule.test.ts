import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test as base, expect, vi } from 'vitest';

import type { JobSearchCadence } from '#shared/jobs/job-search-controls.ts';
import { openTestPolicy } from '../../hosted/policy/open-test-policy.ts';
import { requirePreferenceLimits } from '../preferences.ts';
import type { RunJobSearch } from '../search/run-job-search.ts';
import {
  acknowledgeJobSearchNotification,
  configureJobSearchSchedule,
  getJobSearchSchedule,
} from './schedule-store.ts';
import { nextScheduleRun, validateScheduleTime } from './schedule-time.ts';
import { createJobSearchScheduler } from './scheduler.ts';

const test = base.extend('rootDir', async ({ task: _ }, { onCleanup }) => {
  const root = await mkdtemp(join(tmpdir(), 'schedule-'));
  onCleanup(() => rm(root, { recursive: true }));
  return root;
});

const berlin = { cadence: 'daily', timeZone: 'Europe/Berlin' } as const;

test.each<[string, Parameters<typeof nextScheduleRun>[0], string, string, string?]>([
  ['the same day', { ...berlin, time: '09:00' }, '2026-01-05T07:59:30Z', '2026-01-05T08:00:00.000Z'],
  [
    'the next day, once it is time',
    { ...berlin, time: '09:00' },
    '2026-01-05T08:00:00Z',
    '2026-01-06T08:00:00.000Z',
  ],
  // Clocks go from 2 to 3 on the 29th of March, and from 3 back to 2 on the 25th of October.
  [
    'a day later where the clocks skip it',
    { ...berlin, time: '02:30' },
    '2026-03-28T12:00:00Z',
    '2026-03-30T00:30:00.000Z',
  ],
  [
    'once where the clocks repeat it',
    { ...berlin, time: '02:30' },
    '2026-10-25T00:31:00Z',
    '2026-10-26T01:30:00.000Z',
    '2026-10-25T00:30:00.000Z',
  ],
  [
    'on its weekday there',
    { cadence: 'weekly', time: '07:15', timeZone: 'Pacific/Auckland', weekday: 1 },
    '2026-01-08T00:00:00Z',
    '2026-01-11T18:15:00.000Z',
  ],
  ['a day after the last', { cadence: 'daily' }, '2026-01-05T10:03:00Z', '2026-01-06T10:03:00.000Z'],
])('the next run is %s', (_name, schedule, after, expected, previous) => {
  expect(nextScheduleRun(schedule, Date.parse(after), previous)).toBe(expected);
});

test.each([
  [{ time: '9:00' }, 'Choose a valid time.'],
  [{ time: '24:00' }, 'Choose a valid time.'],
  [{ time: '09:00' }, 'Choose a timezone.'],
  [{ time: '09:00', timeZone: 'Mars/Base' }, 'Choose a valid timezone.'],
  [{ time: '09:00', timeZone: 'UTC', weekday: 7 }, 'Choose a weekday.'],
])('refuses the time %j', (timing, refusal) => {
  expect(() => validateScheduleTime({ cadence: 'weekly', ...timing })).toThrow(refusal);
});

const productPolicy = openTestPolicy();
const limits = requirePreferenceLimits(productPolicy);
const wishes = { preferences: 'Design jobs', experience: 'Designed shops.' };
const DAY = 24 * 3600_000;

/** Time stands still until the test moves it. */
function openScheduler(
  rootDir: string,
  answer: () => Promise<object> = async () => ({ ok: true, message: 'Found.' }),
) {
  const clock = { now: Date.parse('2026-01-05T12:00:00Z') };
  const search = vi.fn(answer);
  const saveHistory = vi.fn(async (_entry: object): Promise<void> => {});
  const startAnew = () =>
    createJobSearchScheduler({
      rootDir,
      productPolicy,
      search: search as unknown as RunJobSearch,
      saveHistory,
      ensureAccess: async () => {},
      now: () => clock.now,
    });
  const save = (cadence: JobSearchCadence) =>
    configureJobSearchSchedule(rootDir, { ...wishes, cadence }, limits, clock.now);
  return { clock, search, saveHistory, save, startAnew, ...startAnew() };
}

test('searches once when it is due, however often it was missed, and across a restart', async ({
  rootDir,
}) => {
  const { clock, search, saveHistory, save, startAnew, tick } = openScheduler(rootDir);
  await save('daily');
  await tick();
  expect(search).not.toHaveBeenCalled();

  clock.now += 3 * DAY;
  await startAnew().tick();
  await startAnew().tick();
  expect(search).toHaveBeenCalledOnce();
  expect(search).toHaveBeenCalledWith(expect.objectContaining(wishes), expect.anything());
  const { schedule, notifications } = await getJobSearchSchedule(rootDir);
  expect(schedule?.nextRunAt).toBe(new Date(clock.now + DAY).toISOString());
  expect(notifications).toMatchObject([{ taskId: schedule?.lastTaskId, status: 'completed' }]);
  expect(saveHistory.mock.calls).toMatchObject([
    [{ id: schedule?.lastTaskId, result: { assistantMessage: 'Found.' } }],
  ]);
  expect(schedule?.followedTasks).toEqual([schedule?.lastTaskId]);
  await acknowledgeJobSearchNotification(rootDir, schedule?.lastTaskId);
  expect((await getJobSearchSchedule(rootDir)).notifications).toEqual([]);
});

test('keeps a result that could not be stored, and does not pay for another', async ({ rootDir }) => {
  const { clock, search, saveHistory, save, tick } = openScheduler(rootDir);
  await save('weekly');
  clock.now += 8 * DAY;
  saveHistory.mockRejectedValueOnce(new Error('The disk is full.'));
  await expect(tick()).rejects.toThrow('full');
  await tick();
  expect([search.mock.calls.length, saveHistory.mock.calls.length]).toEqual([1, 2]);
  expect(saveHistory.mock.calls[1]).toEqual(saveHistory.mock.calls[0]);
  expect((await getJobSearchSchedule(rootDir)).schedule?.lastTaskId).toMatch(/^job-search-/);
});

test.for([
  ['pauses without credits', 402, { cadence: 'off', pausedReason: 'insufficient_credits', nextRunAt: null }],
  ['goes on after any other failure', 500, { cadence: 'daily', nextRunAt: expect.any(String) }],
] as const)('%s', async ([, status, expected], { rootDir }) => {
  const { clock, save, tick } = openScheduler(rootDir, async () => {
    throw Object.assign(new Error('Refused.'), { status });
  });
  await save('daily');
  clock.now += 2 * DAY;
  await tick();
  const { schedule, notifications } = await getJobSearchSchedule(rootDir);
  expect(schedule).toMatchObject(expected);
  expect(notifications).toMatchObject([{ status: 'failed' }]);
  expect((await save('daily')).schedule).not.toHaveProperty('pausedReason');
});

test('tells a search that has found nothing from one with jobs', async ({ rootDir }) => {
  const { clock, save, tick, search } = openScheduler(rootDir);
  await save('daily');
  search.mockResolvedValueOnce({ ok: true, reason: 'no_matches', message: 'Nothing fits.' });
  for (const _day of [1, 2]) {
    clock.now += 2 * DAY;
    await tick();
  }
  const { notifications } = await getJobSearchSchedule(rootDir);
  expect(notifications.map(({ isEmpty }) => isEmpty)).toEqual([true, undefined]);
});

test('pauses without a background, and says so', async ({ rootDir }) => {
  const { clock, save, saveHistory, tick } = openScheduler(rootDir, async () => ({
    ok: false,
    reason: 'background_required',
    message: 'Who are you?',
  }));
  await save('daily');
  clock.now += 2 * DAY;
  await tick();
  const { schedule } = await getJobSearchSchedule(rootDir);
  expect(schedule).toMatchObject({ cadence: 'off', pausedReason: 'background_required', nextRunAt: null });
  expect(saveHistory.mock.calls).toMatchObject([
    [{ result: { assistantMessage: expect.stringContaining('stopped searching') } }],
  ]);
});

test('leaves a schedule alone that was saved while the search ran', async ({ rootDir }) => {
  const opened = openScheduler(rootDir, async () => {
    await opened.save('weekly');
    return { ok: true, message: 'Found.' };
  });
  await opened.save('daily');
  opened.clock.now += 2 * DAY;
  await opened.tick();
  const { schedule } = await getJobSearchSchedule(rootDir);
  expect(schedule).toMatchObject({ cadence: 'weekly', lastRunAt: null });
});

test('whoever turns the schedule off ends the search that runs by it', async ({ rootDir }) => {
  const begun = Promise.withResolvers<void>();
  const { clock, save, saveHistory, tick } = openScheduler(rootDir, () => {
    begun.resolve();
    return new Promise(() => {});
  });
  await save('daily');
  clock.now += 2 * DAY;
  const searching = tick();
  await begun.promise;
  await save('off');
  await searching;
  expect(saveHistory).not.toHaveBeenCalled();
  expect(await getJobSearchSchedule(rootDir)).toMatchObject({
    schedule: { cadence: 'off' },
    notifications: [],
  });
});

test.for([
  [{ cadence: 'hourly' }, 'Choose off, daily, or weekly.'],
  [{ cadence: 'daily', preferences: ' ' }, 'Job preferences are required.'],
  [
    { cadence: 'daily', experience: '' },
    'Describe your experience or choose a saved resume before scheduling.',
  ],
  [{ cadence: 'daily', resumeId: crypto.randomUUID() }, 'The selected resume is unavailable.'],
])('refuses the schedule %j and keeps the old one', async ([changes, refusal], { rootDir }) => {
  const { schedule } = await configureJobSearchSchedule(rootDir, { ...wishes, cadence: 'weekly' }, limits);
  const saving = configureJobSearchSchedule(rootDir, { ...wishes, ...(changes as object) }, limits);
  await expect(saving).rejects.toThrow(refusal as string);
  expect((await getJobSearchSchedule(rootDir)).schedule).toEqual(schedule);
});
