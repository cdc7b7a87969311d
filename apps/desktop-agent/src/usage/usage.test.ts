/*
 * Runs browsing time, analytics, task counting and the account lifecycle through the functions
 * they export. Stores are real files in a folder of their own for each test, while the clock, the
 * service, the account and the host are plain functions. Those functions read variables such as
 * `time`, `accepts` and `answer`, which a test changes between calls to play out a refusal, a new
 * month or a lost connection. The steps within a test therefore build on each other and can't be
 * reordered.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { validateAIOperationFacts } from '#shared/ai/validate-operation.ts';
import type { JsonRecord } from '#shared/checks.ts';
import { createAccountLifecycleSync } from './account-lifecycle.ts';
import { getBrowsingTime } from './browsing-time.ts';
import { createDesktopAnalytics } from './desktop-analytics.ts';
import { createTaskUsageTracker, syncDue } from './task-usage-tracker.ts';

/**
 * The removal is registered as soon as the folder exists, so it also happens when the test fails.
 */
async function openFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'usage-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  return folder;
}

const state = (lastSyncAttemptAt: string | null, lastSyncedAt: string | null) => ({
  months: {},
  days: {},
  pendingCreditAuthorizations: [],
  lastSyncAttemptAt,
  lastSyncedAt,
});

// The clock stands at 01:00 for each row. The second is due after two hours because the day has
// changed, the third is not because its success was today. The last two lie on either side of the
// hour after a failure: 59 minutes, then exactly 60.
test.for([
  [null, null, true],
  ['2025-03-04T23:00:00.000Z', '2025-03-04T23:00:01.000Z', true],
  ['2025-03-05T00:10:00.000Z', '2025-03-05T00:10:01.000Z', false],
  ['2025-03-05T00:01:00.000Z', null, false],
  ['2025-03-05T00:00:00.000Z', null, true],
] as const)(
  'after an attempt at %s and a success at %s the sums are due: %s',
  ([attempt, success, isDue]) => {
    expect(syncDue(state(attempt, success), Date.parse('2025-03-05T01:00:00.000Z'))).toBe(isDue);
  },
);

test('sums outlive a refusal, an earlier version and the end of a month', async () => {
  const rootDir = await openFolder();
  // A file of the first version. The entry with a readable time becomes one task for February, and
  // 'never' is dropped.
  const old = { version: 1, pending: [{ occurredAt: '2025-02-01T10:00:00Z' }, { occurredAt: 'never' }] };
  await writeFile(join(rootDir, 'task-usage.local.json'), JSON.stringify(old));
  // One second before the month ends, so that the next change of time crosses into March.
  let time = '2025-02-28T23:59:59.000Z';
  let accepts = false;
  const sent: JsonRecord[] = [];
  const tracker = createTaskUsageTracker({
    rootDir,
    ensureAccess: async () => {},
    env: { ORVAN_AI_BROKER_URL: 'http://service.test/v1', ORVAN_AI_BROKER_TOKEN: 'token' },
    now: () => Date.parse(time),
    fetch: async (_address, options) => {
      const body = JSON.parse(String(options?.body));
      sent.push(body);
      const { length } = body.months ?? body.authorizations;
      // While `accepts` is false, the reply is ok but takes one entry less than was sent, which
      // must count as a refusal.
      return Response.json({ ok: true, accepted: accepts ? length : length - 1 });
    },
  });
  onTestFinished(tracker.close);
  // Nothing waits for authorization yet, so this sends the sums, is refused and throws. The counts
  // must survive it.
  await tracker.sync({ force: true }).catch(() => {});
  // February's second task, added to the one taken over from the old file.
  await tracker.record();
  time = '2025-03-01T00:00:00.000Z';
  await tracker.recordBrowserOpen();
  // The task is counted and its authorization stored before the service refuses, so the error
  // undoes neither.
  await expect(tracker.authorizeAndRecord('paid_workflow')).rejects.toThrow('not accepted');
  // @ts-expect-error: the compiler refuses it first
  await expect(tracker.authorizeAndRecord('everything')).rejects.toThrow('Unknown credit capability.');

  accepts = true;
  // The one authorization is that of the refused call above, sent again. Force is needed because
  // the last attempt was a moment ago.
  expect(await tracker.sync({ force: true })).toMatchObject({ synced: true, creditAuthorizations: 1 });
  // Authorizations go out before the sums, so the last body is the monthly one. February has 2
  // tasks but its day only 1, as the old file gave no days. March has 1, so the unknown capability
  // counted nothing.
  expect(sent.at(-1)).toEqual({
    months: [
      { month: '2025-02', taskCount: 2, browserOpenCount: 0 },
      { month: '2025-03', taskCount: 1, browserOpenCount: 1 },
    ],
    days: [
      { date: '2025-02-28', taskCount: 1 },
      { date: '2025-03-01', taskCount: 1 },
    ],
  });
});

test('a clock that is thousands of years ahead spoils no sums', async () => {
  let time = '2025-03-04T10:00:00.000Z';
  const tracker = createTaskUsageTracker({
    rootDir: await openFolder(),
    ensureAccess: async () => {},
    env: {},
    now: () => Date.parse(time),
  });
  onTestFinished(tracker.close);
  await tracker.record();
  // A year past 9999 is written with a sign and six digits, so the first ten characters are
  // '+012025-03', which is no day. The whole update is refused.
  time = '+012025-03-04T10:00:00.000Z';
  await expect(tracker.record()).rejects.toThrow('Daily task usage counters are invalid.');
  time = '2025-03-05T10:00:00.000Z';
  // The tasks of the 4th and the 5th make 2; the refused one left nothing behind.
  expect(await tracker.record()).toMatchObject({ month: '2025-03', taskCount: 2 });
});

test('an event is offered until the service takes it, then never again, and its failure is nobody else’s', async () => {
  const told: JsonRecord[] = [];
  // An answer without `tracked: true`, so the first offer must not mark the event as told.
  let answer: () => JsonRecord = () => ({ available: false, reason: 'not_connected' });
  const analytics = createDesktopAnalytics({
    rootDir: await openFolder(),
    appVersion: '1.2.3',
    releaseChannel: 'Beta channel',
    account: {
      recordBrokerDesktopEvent: async (event: JsonRecord) => {
        told.push(event);
        return answer();
      },
      recordBrokerTaskCompletion: async () => ({ available: true }),
    } as never,
    logError: () => {},
  });
  await analytics.trackFirstLaunch();
  answer = () => ({ available: true, tracked: true });
  // Two calls at once must share a single offer.
  await Promise.all([analytics.trackFirstLaunch(), analytics.trackFirstLaunch()]);
  expect(await analytics.trackFirstLaunch()).toMatchObject({ reason: 'already_tracked' });
  // The first, untaken offer and the shared one. The call after them found the stored time and
  // sent nothing.
  expect(told).toHaveLength(2);
  // Both offers have the same stored identity and the same seed, which lets the service recognise
  // the repeat.
  expect(told[0]?.insertId).toBe(told[1]?.insertId);
  expect(told[1]?.properties).toMatchObject({ release_channel: 'beta_channel' });

  answer = () => {
    throw new Error('offline');
  };
  const finished = {
    insertId: 'secret words:finished',
    traceId: 'secret words',
    turnKind: 'initial',
    capability: 'browser',

    entrySurface: 'home',
    completedAt: new Date().toISOString(),
    durationMs: 1000,
    outcome: 'completed',
    verificationPresent: true,
    approvalRequired: false,
    reasonCategory: 'none',
  };
  // The account throws, yet the call resolves with a reason instead of rejecting.
  expect(await analytics.trackAgentTaskFinished(finished)).toMatchObject({ reason: 'analytics_error' });
  expect(JSON.stringify(told)).not.toContain('secret words');
});

test('an account is told once of its installation, and only its own name', async () => {
  const told: unknown[] = [];
  let primaryEmail = 'ada@example.test';
  const { sync } = createAccountLifecycleSync({
    rootDir: await openFolder(),
    platform: 'darwin',
    version: '1.2.3',
    installed: false,
    readProfile: async () => ({ email: 'ada@example.test', displayName: 'Ada', nameEmailMatched: true }),
    account: {
      brokerAccountStatus: async () => ({ verified: true, primaryEmail }),
      // push returns the new length, which is never 0 here, so the expression gives the object
      // after it.
      recordBrokerLifecycleEvent: async ({ event }: JsonRecord) => told.push(event) && { scheduled: true },
      updateBrokerAnalyticsProfile: async ({ firstName }: JsonRecord) =>
        told.push(firstName) && { scheduled: true },
    } as never,
  });
  // The same account twice, then another one on the same device.
  for (const email of [primaryEmail, primaryEmail, 'bob@example.test']) {
    primaryEmail = email;
    expect(await sync()).toEqual({ synced: true });
  }
  // The first account gets its name and its event, and its second run adds nothing. The other
  // account gets an event of its own but no name, because the profile on the device has a
  // different address.
  expect(told).toEqual(['Ada', 'app_first_opened', 'app_first_opened']);
});

test('the agent is told sums that its answer may use, and nothing while browsing time is off', async () => {
  const site = { siteKey: 'a.test', previousMs: 5, changePercent: null, iconUrl: null };
  // No listed Space has this key, so it stands for one that was removed after time was spent in
  // it.
  const bySpace = [{ spaceKey: 'gone', ms: 7, previousMs: 5 }];
  const summary = {
    range: 'week',
    spaceKey: null,
    from: '2025-03-03',
    to: '2025-03-03',
    totalMs: 7,
    previousTotalMs: 5,
    changePercent: 40,
    dailyAverageMs: 7,
    hours: null,
    siteCount: 1,
    previousOnlySiteCount: 0,
    days: [{ day: '2025-03-03', totalMs: 7, bySpace: {} }],
    spaces: [{ spaceKey: 'gone', ms: 7 }],
    sites: [{ ...site, ms: 7, bySpace }],
    previousOnlySites: [],
  };
  // The summary is sent in both cases, so the refusal depends on `enabled` alone.
  const ask = (enabled: boolean) =>
    getBrowsingTime(
      {
        host: { request: async () => ({ ok: true, enabled, summary }) } as never,
        spaces: {
          listSpaces: async () => ({
            generalSpace: { name: 'Work' },
            spaces: [{ id: 'x', name: 'Home', archivedAt: null }],
          }),
        } as never,
      },
      { range: 'century' },
    );
  expect(await ask(false)).toMatchObject({ ok: false, reason: 'browsing_time_off' });
  const { extractedData } = (await ask(true)) as { extractedData: { browsingTime: JsonRecord } };
  // Spaces with time come first. The general one and 'x' follow with 0, so that a question about
  // them can be answered as well.
  expect(extractedData.browsingTime.spaces).toEqual([
    { id: 'gone', space: 'Removed Space', ms: 7 },
    { id: '__general__', space: 'Work', ms: 0 },
    { id: 'x', space: 'Home', ms: 0 },
  ]);
  const facts = { message: 'Where did my week go?', goal: 'Know it', ...extractedData };
  // The facts must also pass the check of the operation that will use them, not just look right
  // here.
  expect(validateAIOperationFacts('answerBrowsingTime', facts)).toBe(true);
});
