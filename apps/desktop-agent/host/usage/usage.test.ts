import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { createBrowsingActivityStore, safeIconUrl } from './activity-store.ts';
import { type BrowsingActivitySnapshot, createBrowsingActivityTracker } from './activity-tracker.ts';
import { browsingInsightPeriods, summarizeBrowsingActivity } from './insights.ts';

const at = (text: string) => new Date(text).getTime();
const NOON = at('2025-03-05T12:00:00');

async function openStore(now = NOON) {
  const folder = await mkdtemp(join(tmpdir(), 'usage-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const file = join(folder, 'browsing-activity.json');
  return { folder, file, store: createBrowsingActivityStore(file, { now: () => now }) };
}

const stretch = (from: string, to: string, siteKey = 'a.test', spaceKey = 'x') => ({
  siteKey,
  spaceKey,
  startedAt: at(from),
  endedAt: at(to),
  iconUrl: 'https://a.test/i.png?x=1',
});

test('time is split at midnight, kept by days, and forgotten after 400 of them', async () => {
  const { store, file } = await openStore();
  await store.record(stretch('2025-03-04T23:59:50', '2025-03-05T00:00:10'));
  await store.record(stretch('2024-01-02T10:00:00', '2024-01-02T10:00:10', 'old.test'));
  await store.flush();
  const kept = JSON.parse(await readFile(file, 'utf8'));
  expect(kept).toMatchObject({
    days: { '2025-03-04': { x: { 'a.test': 10_000 } }, '2025-03-05': { x: { 'a.test': 10_000 } } },
    hours: { '2025-03-04': { 23: { x: 10_000 } }, '2025-03-05': { 0: { x: 10_000 } } },
    icons: { 'a.test': 'https://a.test/i.png' },
  });
  expect(JSON.stringify(kept)).not.toContain('old.test');
});

test('what is cleared is gone from every file, and a clearing that fails loses nothing', async () => {
  const { store, folder, file } = await openStore();
  await writeFile(`${file}.backup-1`, 'history');
  await store.record(stretch('2025-03-05T10:00:00', '2025-03-05T10:00:10'));
  await store.clear();
  expect(await readdir(folder)).toEqual(['browsing-activity.json']);
  expect((await store.readRange('2025-01-01', '2025-12-31')).days).toEqual({});

  await store.record(stretch('2025-03-05T10:00:00', '2025-03-05T10:00:10'));
  await rm(folder, { recursive: true });
  await writeFile(folder, '');
  await expect(store.clear()).rejects.toThrow();
  expect(Object.keys((await store.readRange('2025-01-01', '2025-12-31')).days)).toEqual(['2025-03-05']);
});

test.for([
  'http://a.test/i.png',
  'https://a.test:8443/i.png',
  'https://10.0.0.1/i.png',
  'https://[::1]/i.png',
  'https://router/i.png',
  'https://nas.local/i.png',
  `https://a.test/${'a'.repeat(2048)}`,
])('no icon is kept from %s', (url) => {
  expect(safeIconUrl(url)).toBe('');
});

test.for([
  ['2025-03-05', 'week', ['2025-03-03', '2025-03-05'], ['2025-02-24', '2025-02-26']],
  ['2025-03-05', 'last_week', ['2025-02-24', '2025-03-02'], ['2025-02-17', '2025-02-23']],
  ['2025-03-31', 'month', ['2025-03-01', '2025-03-31'], ['2025-02-01', '2025-02-28']],
  ['2025-01-10', 'last_month', ['2024-12-01', '2024-12-31'], ['2024-11-01', '2024-11-30']],
  ['2025-01-01', 'yesterday', ['2024-12-31', '2024-12-31'], ['2024-12-30', '2024-12-30']],
] as const)('on %s, %s means %s and is compared with %s', ([today, range, current, previous]) => {
  const periods = browsingInsightPeriods(range, at(`${today}T12:00:00`));
  expect([periods.current[0], periods.current.at(-1)]).toEqual(current);
  expect([periods.previous[0], periods.previous.at(-1)]).toEqual(previous);
});

test('a summary of one Space still tells how all were used', async () => {
  const { store } = await openStore();
  await store.record(stretch('2025-03-05T10:00:00', '2025-03-05T10:30:00'));
  await store.record(stretch('2025-03-05T11:00:00', '2025-03-05T11:10:00', 'b.test', 'y'));
  await store.record(stretch('2025-03-04T10:00:00', '2025-03-04T10:20:00'));
  await store.record(stretch('2025-03-04T11:00:00', '2025-03-04T11:01:00', 'gone.test'));
  const activity = await store.readRange('2025-03-04', '2025-03-05');
  const minutes = (count: number) => count * 60_000;
  expect(summarizeBrowsingActivity(activity, { range: 'today', now: NOON, spaceKey: 'x' })).toMatchObject({
    totalMs: minutes(30),
    previousTotalMs: minutes(21),
    changePercent: 43,
    siteCount: 1,
    spaces: [
      { spaceKey: 'x', ms: minutes(30) },
      { spaceKey: 'y', ms: minutes(10) },
    ],
    sites: [{ siteKey: 'a.test', changePercent: 50, bySpace: [{ spaceKey: 'x', previousMs: minutes(20) }] }],
    previousOnlySites: [{ siteKey: 'gone.test' }],
  });
});

test('only attended time in front of the person counts', () => {
  const counted: number[] = [];
  const tracker = createBrowsingActivityTracker({
    record: ({ startedAt, endedAt }) => counted.push(endedAt - startedAt),
  });
  const page: BrowsingActivitySnapshot = {
    windowFocused: true,
    windowMinimized: false,
    viewVisible: true,
    url: 'https://www.a.test/',
    iconUrl: '',
    spaceId: null,
    incognito: false,
    internalDocument: false,
    audible: false,
    idleSeconds: 0,
  };
  const seen: (readonly [at: number, change: Partial<BrowsingActivitySnapshot>])[] = [
    [0, {}],
    [5000, {}],
    [10_000, { url: 'https://b.test/' }],
    [15_000, { url: 'https://b.test/', idleSeconds: 60 }],
    [20_000, { idleSeconds: 600, audible: true }],
    [24_000, { idleSeconds: 600, audible: true }],
    [44_000, {}],
    [47_000, { incognito: true }],
    [50_000, { viewVisible: false }],
    [55_000, { url: 'file:///a' }],
  ];
  for (const [now, change] of seen) tracker.tick({ ...page, ...change }, now);
  expect(counted).toEqual([5000, 4000]);
});
