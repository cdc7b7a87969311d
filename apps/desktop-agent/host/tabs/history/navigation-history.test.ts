import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { safeHistoryUrl } from '#shared/tabs/history.ts';
import { createNavigationHistoryStore } from './navigation-history.ts';

async function openHistory(stored?: object) {
  const folder = await mkdtemp(join(tmpdir(), 'orvan-history-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const file = join(folder, 'navigation-history.json');
  if (stored) await writeFile(file, JSON.stringify(stored));
  return { file, history: createNavigationHistoryStore(file) };
}

test.each([
  ['https://me:pw@a.example/?q=1&Token=x&CODE=y#handoff=z', 'https://a.example/?q=1'],
  ['https://a.example/#access_token=x&state=a%20b&id%5Ftoken=y', 'https://a.example/#state=a%20b'],
  ['https://a.example/f.pdf?X-Amz-Signature=x&v=2', 'https://a.example/f.pdf?v=2'],
  ['https://a.example/?reset_token=x&pin=4711&next_page_token=y', 'https://a.example/?next_page_token=y'],
  [
    'https://a.example/?code=CS101&session=opening-2026',
    'https://a.example/?code=CS101&session=opening-2026',
  ],
  ['https://a.example/?code=Zt81QmPx&session=9f8e7d6c5b4a', 'https://a.example/'],
  ['https://a.example/#/signed-in?token=x', 'https://a.example/#/signed-in'],
  ['https://a.example/?q=a%20b#code', 'https://a.example/?q=a%20b#code'],
  ['https://a.example/?q=wifi+password+iphone15', 'https://a.example/?q=wifi+password+iphone15'],
  ['https://a.example/?parent=1', 'https://a.example/?parent=1'],
  ['https://a.example/?parent=1&_gfid=2', ''],
  ['orvanta://history', ''],
])('%s is kept as "%s"', (url, kept) => {
  expect(safeHistoryUrl(url)).toBe(kept);
});

test('changes made at once all reach the disk, and the oldest visit makes room', async () => {
  const entries = Array.from({ length: 3_000 }, (_, index) => ({
    url: `https://old.example/${index}`,
    lastVisitedAt: new Date(1e12 - index).toISOString(),
  }));
  const { file, history } = await openHistory({
    version: 1,
    entries: [...entries, null, { url: 'file:///x' }],
  });
  const url = 'https://a.example/';
  await Promise.all([
    history.record({ url, title: 'First' }),
    history.updateFavicon(url, `${url}icon.png?token=x`),
    history.record({ url: `${url}?token=x` }),
    history.remove(['https://old.example/0', 'nonsense']),
  ]);

  const saved = await createNavigationHistoryStore(file).list();
  expect(saved[0]).toMatchObject({ url, title: 'First', visitCount: 2, faviconUrl: `${url}icon.png` });
  expect([saved[1]?.url, saved.at(-1)?.url]).toEqual(['https://old.example/1', 'https://old.example/2998']);
  await history.clear();
  expect(JSON.parse(await readFile(file, 'utf8'))).toEqual({ version: 1, entries: [] });
});

test('suggestions go by where the words match, then by visits and time', async () => {
  const { history } = await openHistory();
  const ranked = [
    { url: 'https://www.news.example/often' },
    { url: 'https://www.news.example/lately' },
    {
      url: 'https://www.news.example/',
      visitedAt: '2020-01-01T00:00:00.000Z',
      faviconUrl: 'https://cdn.example/n.png',
    },
    { url: 'https://a.example/', title: 'News of the day' },
    { url: 'https://daily-news.example/' },
    { url: 'https://goodnews.example/' },
    { url: 'https://b.example/', title: 'All the news' },
    { url: 'https://c.example/news' },
  ];
  await Promise.all(
    [ranked[0] ?? [], ranked, { url: 'https://weather.example/' }].flat().map(history.record),
  );
  const found = await history.search(' NEWS ', 20);
  expect(found.map(({ url }) => url)).toEqual(ranked.map(({ url }) => url));
  expect(found[0]).toMatchObject({ faviconUrl: 'https://cdn.example/n.png', source: 'history' });
  expect(await history.search('news')).toHaveLength(7);
  expect(await history.search('news all b.ex')).toMatchObject([{ title: 'All the news' }]);
});

test('the history of a newer version is left as it is', async () => {
  const { file, history } = await openHistory({ version: 2, visits: [] });
  await expect(history.record({ url: 'https://a.example/' })).rejects.toThrow('newer');
  await expect(history.clear()).rejects.toThrow('newer');
  expect(await readFile(file, 'utf8')).toBe('{"version":2,"visits":[]}');
});
