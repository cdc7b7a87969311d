import { expect, onTestFinished, test } from 'vitest';

import { keepSecretsOf, type SecretKeeper, type ToldSecrets } from '#common/storage/told-secrets.ts';
import { createBookmarkCollector, historyRecord } from '#shared/browser-import/contract.ts';
import { type ProductPolicy, policyUnavailable } from '../hosted/policy/product-policy.ts';
import { createBookmarks } from './bookmarks.ts';
import { openTestProfile } from './open-test-profile.ts';
import { createSavedAppLibrary } from './saved-apps.ts';

const GMAIL = 'https://mail.google.com';
const TOO_LONG = `https://example.org/${'a'.repeat(2048)}`;

async function open() {
  const profile = await openTestProfile();
  const policy = { pinnedApps: 3 as number | null };
  const library = createSavedAppLibrary(profile.rootDir, {
    requireFeatureProductPolicy() {
      if (policy.pinnedApps === null) throw policyUnavailable('No policy.');
      return { onboarding: policy };
    },
  } as unknown as ProductPolicy);
  return { ...profile, ...library, policy };
}

const ranking = (...domains: string[]) => ({
  rankingPending: false,
  topDomains: domains.map((domain) => ({ domain, title: '', url: '', score: 1, bookmarks: 0, history: 1 })),
});
const titles = (apps: readonly { title: string }[]) => apps.map(({ title }) => title);

test.each([
  ['http://192.168.1.1/setup', { title: '192.168.1.1' }],
  ['http://127.0.0.1:3000/', { title: 'Local site', serviceKey: 'domain:127.0.0.1' }],
  [
    'https://ada:secret@WWW.mail-box_hub.example./x',
    { title: 'Mail BOX HUB', domain: 'mail-box_hub.example' },
  ],
  [
    'https://app.slack.com/client/T01/C2',
    { accounts: [{ accountKey: 'workspace:t01', label: 'Slack workspace' }] },
  ],
  [
    'https://acme.slack.com/',
    { title: 'Slack', accounts: [{ accountKey: 'workspace:acme', label: 'acme' }] },
  ],
  [`${GMAIL}/mail/u/Ada%40acme.example/`, { accounts: [{ accountKey: 'identity:ada@acme.example' }] }],
  [`${GMAIL}/mail/u/%/`, { accounts: [{ accountKey: 'default', label: 'Default account' }] }],
])('saves %s', async (url, expected) => {
  const app = await (await open()).saveApp({ url });
  expect(app).toMatchObject(expected);
  expect(app.url).not.toContain('secret');
});

test('what it takes to open a page of an app again stays with the app, and is in no file', async () => {
  const { rootDir, read, saveApp, updateSavedAppLastVisitedUrl, listSavedApps } = await open();
  let kept: ToldSecrets = {};
  const keeper: SecretKeeper = {
    read: async () => kept,
    update: async (_file, change) => {
      kept = change(kept);
    },
  };
  onTestFinished(keepSecretsOf(rootDir, keeper));
  // With a mark in the place of its secret it would be too long.
  const url = `https://board.example/?view=${'a'.repeat(1990)}&session=kk`;
  const { id } = await saveApp({ url });
  const lastVisitedUrl = 'https://board.example/plan?api_key=9f8a7b6c#code=Kiwi4711';
  await updateSavedAppLastVisitedUrl(id, { url: lastVisitedUrl });
  expect(JSON.stringify(await read('saved-apps'))).not.toMatch(/session=kk|9f8a7b6c|Kiwi4711/);
  expect(await listSavedApps()).toMatchObject([{ url, lastVisitedUrl }]);
  const before = kept;
  kept = {};
  expect(await listSavedApps()).toMatchObject([{ lastVisitedUrl: 'https://board.example/plan' }]);
  // The keyring may only have been locked.
  await saveApp({ url: 'https://news.example/' });
  kept = { ...kept, ...before };
  expect(await listSavedApps()).toMatchObject([{ url, lastVisitedUrl }, {}]);
});

test.each([
  ['http://localhost:3000/', 'A valid app URL is required.'],
  ['ftp://example.org/', 'Saved apps must use a valid URL.'],
  [TOO_LONG, 'That address is too long to save.'],
])('refuses address %#', async (url, message) => {
  await expect((await open()).saveApp({ url })).rejects.toThrow(message);
});

test('another page of a site updates its app, and a reorder leaves the apps that it does not name', async () => {
  const library = await open();
  const ids: string[] = [];
  for (const title of 'ABCD')
    ids.push((await library.saveApp({ url: `https://${title}.example/`, title })).id);
  expect(await library.saveApp({ url: 'https://a.example:8443/two', title: 'A2' })).toMatchObject({
    id: ids[0],
  });
  expect(titles(await library.reorderSavedApps([ids[3], ids[1]]))).toEqual(['A2', 'D', 'C', 'B']);
  for (const wrong of [[], [ids[0], ids[0]], ['app-none']]) {
    await expect(library.reorderSavedApps(wrong)).rejects.toThrow('exactly once');
  }
});

test('an imported site is called like its start page only, and opened as it was visited', async () => {
  const library = await open();
  const [site] = ranking('site').topDomains;
  const visited = [
    { domain: 'travel.example', title: 'Travel /a2', url: 'http://travel.example/a2' },
    { domain: 'news.example', title: 'The News', url: 'https://www.news.example/' },
    { domain: 'home.example', title: 'Lights', url: 'http://home.example:8123/' },
  ];
  const topDomains = visited.map((page) => ({ ...site!, ...page }));
  await library.seedSavedAppsFromChrome({ rankingPending: false, topDomains });
  expect(await library.listSavedApps()).toMatchObject([
    { title: 'Travel', url: 'http://travel.example/' },
    { title: 'The News', url: 'https://news.example/' },
    { title: 'Lights', url: 'http://home.example:8123/' },
  ]);
});

test('imported apps have names that tell them apart', async () => {
  const library = await open();
  const domains = ['docs.site.example', 'drive.site.example', 'www.shop.co.uk'];
  expect(titles(await library.seedSavedAppsFromChrome(ranking(...domains)))).toEqual([
    'docs.site.example',
    'drive.site.example',
    'Shop',
  ]);
});

test('Gmail keeps its accounts apart, and goes with the last of them', async () => {
  const library = await open();
  const { id, accounts: saved } = await library.saveApp({ url: GMAIL });
  const { accounts } = await library.saveApp({ url: `${GMAIL}/mail/u/1/` });
  expect(accounts).toMatchObject([
    { id: saved[0]!.id, accountKey: 'slot:0', label: 'Account 1', url: `${GMAIL}/mail/#inbox` },
    { accountKey: 'slot:1', label: 'Account 2' },
  ]);
  const [first = '', second = ''] = accounts.map((account) => account.id);
  const url = `${GMAIL}/mail/u/1/#sent`;

  const labelled = await library.updateSavedAppAccountLabel(id, second, { url, label: '@Ada@Acme.example' });
  expect(labelled.accounts[1]?.label).toBe('ada@acme.example');
  await expect(library.updateSavedAppAccountLabel(id, second, { url, label: 'Ada' })).rejects.toThrow(
    'valid account',
  );
  await expect(library.updateSavedAppAccountLabel(id, first, { url, label: 'a.example' })).rejects.toThrow(
    'belong',
  );
  await expect(library.updateSavedAppLastVisitedUrl(id, { url, accountId: first })).rejects.toThrow(
    'different',
  );
  await expect(library.updateSavedAppLastVisitedUrl(id, { url: 'https://google.com/' })).rejects.toThrow(
    'belong',
  );

  expect((await library.removeSavedAppAccount(id, first)).app?.url).toBe(`${GMAIL}/mail/u/1/`);
  expect(await library.removeSavedAppAccount(id, second)).toMatchObject({ app: null, removedApp: { id } });
  expect(await library.read('saved-apps')).toMatchObject({ apps: [], appOrder: [] });
});

test('an old file is tidied, and an account without an id can be changed by the id it was listed with', async () => {
  const library = await open();
  const apps = ['https://one.slack.com/', 'file:///etc/passwd', 'https://two.slack.com/'];
  await library.write('saved-apps', { apps: [null, ...apps.map((url, id) => ({ id: id + 1, url }))] });
  const [slack, ...others] = await library.listSavedApps();
  expect(others).toEqual([]);
  expect(slack?.accounts.map(({ label }) => label)).toEqual(['one', 'two']);
  const renamed = await library.updateSavedAppAccountLabel('1', slack!.accounts[1]!.id, {
    url: apps[2],
    label: 'Two',
  });
  expect(renamed.accounts[1]?.label).toBe('Two');
});

test('seeds once the policy is there, and later imports keep every app and bring none back that was removed', async () => {
  const library = await open();
  await library.saveApp({ url: 'https://mine.example/' });
  const top = ranking(
    'login.x.example',
    '127.0.0.1',
    'mine.example',
    'aaaa.example',
    'bbbb.example',
    'cccc.example',
    'dddd.example',
  );
  library.policy.pinnedApps = null;
  expect(titles(await library.ensureSavedAppsFromChrome(top))).toEqual(['Mine']);
  library.policy.pinnedApps = 3;
  const seeded = await library.ensureSavedAppsFromChrome(top);
  expect(titles(seeded)).toEqual(['Mine', 'Aaaa', 'Bbbb', 'Cccc']);

  const later = ranking('eeee.example', 'cccc.example');
  expect(await library.ensureSavedAppsFromChrome(later)).toEqual(seeded);
  const again = await library.ensureSavedAppsFromChrome({
    ...later,
    rankingRecoveredAt: '2026-01-01T00:00:00.000Z',
  });
  expect(titles(again)).toEqual(['Mine', 'Aaaa', 'Bbbb', 'Cccc', 'Eeee']);
  expect(again.slice(0, 4)).toEqual(seeded);

  await library.removeSavedApp(seeded[1]!.id);
  expect(titles(await library.seedSavedAppsFromChrome(top))).toEqual([
    'Mine',
    'Bbbb',
    'Cccc',
    'Eeee',
    'Dddd',
  ]);
});

test('a removed bookmark stays hidden from imports until it is added by hand', async () => {
  const bookmarks = createBookmarks((await openTestProfile()).rootDir);
  const collector = createBookmarkCollector(2);
  for (const url of [
    TOO_LONG,
    'ftp://x.example/',
    'https://a.example/',
    'https://a.example/',
    'https://b.example/',
    'https://c.example/',
  ]) {
    collector.add(url, '', ['', 'Work', 'Tools']);
  }
  expect(historyRecord(TOO_LONG, '', 1, null)).toBeNull();
  const imported = collector.items;
  const [a, b, ...more] = await bookmarks.listBookmarks(imported);
  expect([a?.title, b?.folder, more]).toEqual(['a.example', 'Work / Tools', []]);

  await bookmarks.removeBookmark(b!.id, imported);
  expect(await bookmarks.listBookmarks(imported)).toEqual([a]);
  const added = await bookmarks.addBookmark(
    { url: 'https://ada:secret@B.example/', title: ' Bee ' },
    imported,
  );
  expect(added.bookmarks).toEqual([{ ...b, title: 'Bee', folder: '', source: 'manual' }, a]);
  for (const url of ['b.example', TOO_LONG]) {
    await expect(bookmarks.addBookmark({ url }, imported)).rejects.toThrow('Enter a valid URL.');
  }
});
