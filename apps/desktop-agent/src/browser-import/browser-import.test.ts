import { readFile, rm, symlink, unlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';

import {
  writeChromiumProfile,
  writeLocalState,
} from '#common/browser-import/testing/write-chromium-profile.ts';
import { chromeImport, openTestImport } from './open-test-import.ts';
import type { SafariSource } from './safari-source.ts';

const GMAIL = 'https://mail.google.com/mail/u/0/';
const GITHUB = 'https://github.com/';

test('an import needs leave once, ranks the sites and suggests something for them', async () => {
  const { importBrowserProfile, chrome, run } = await openTestImport();
  await writeChromiumProfile(chrome, {
    bookmarks: [{ name: 'Mail', url: GMAIL }],
    history: [
      { url: GITHUB, title: 'Code', visits: 900 },
      { url: `${GMAIL}#inbox`, title: 'Inbox', visits: 2 },
      { url: 'file:///etc/passwd', visits: 5000 },
    ],
  });
  expect(await importBrowserProfile({ browserId: 'chrome' })).toMatchObject({
    ok: false,
    reason: 'permission_required',
    permission: { action: 'chrome_profile_import' },
  });
  await run();

  const result = await run({ confirm: false, includeOpenTabs: true });
  expect(result).toMatchObject({
    imported: { bookmarks: 1, history: 2 },
    openTabs: [],
    openTabsUnreadable: true,
    message: 'Imported 1 bookmarks and 2 frequently visited history entries from Google Chrome.',
  });
  const { topDomains, suggestions, patternSummary, sources } = result.summary;
  expect(topDomains).toEqual([
    { domain: 'github.com', title: 'Code', url: GITHUB, score: 50, bookmarks: 0, history: 1 },
    { domain: 'mail.google.com', title: 'Mail', url: GMAIL, score: 5, bookmarks: 1, history: 1 },
  ]);
  expect(suggestions.map(({ command }) => command)).toEqual([
    'Open GitHub',
    'Which of today’s emails need my answer?',
    'What is my next meeting?',
  ]);
  expect(patternSummary.categories).toEqual(['email', 'software']);
  expect(sources).toHaveLength(1);
});

test('an import without a policy waits for its ranking and keeps its own time', async () => {
  const { replacePolicy, chrome, run, readBrowserImportSummary, store } = await openTestImport();
  await writeChromiumProfile(chrome, { history: [{ url: GITHUB, visits: 3 }] });
  replacePolicy(undefined);
  const { summary, limits } = await run();
  expect(limits.pinnedApps).toBeNull();
  expect(summary).toMatchObject({ rankingPending: true, topDomains: [], suggestions: [] });

  replacePolicy(chromeImport);
  const ranked = await readBrowserImportSummary();
  expect(ranked).toMatchObject({
    importedAt: summary.importedAt,
    rankingPending: false,
    rankingRecoveredAt: expect.any(String),
    topDomains: [{ domain: 'github.com', score: 3 }],
    counts: { history: 1 },
  });
  expect(await readFile(store, 'utf8')).not.toContain('pendingHistory');
});

test('what was imported stays when the browser has since been emptied', async () => {
  const { chrome, run } = await openTestImport();
  const site = (index: number) => ({ name: `Site ${index}`, url: `https://site${index}.example/` });
  async function importAll(...bookmarks: readonly { readonly name: string; readonly url: string }[]) {
    await rm(chrome, { recursive: true, force: true });
    await writeChromiumProfile(chrome, { bookmarks });
    return run();
  }
  await importAll(...Array.from({ length: 500 }, (_, index) => site(index)));
  const { imported, summary } = await importAll({ ...site(3), name: 'Renamed' }, site(500));
  expect(imported.bookmarks).toBe(2);
  expect(summary.counts.bookmarks).toBe(501);
  expect(summary.bookmarks.slice(0, 3)).toMatchObject([
    { title: 'Renamed' },
    { title: 'Site 500' },
    { title: 'Site 0' },
  ]);
  expect((await importAll()).summary.counts.bookmarks).toBe(501);
});

test('several sources merge: the newest names a page, and scores add up', async () => {
  const { chrome, edge, run, getBrowserImportStatus } = await openTestImport();
  await writeChromiumProfile(chrome, {
    bookmarks: [{ name: 'Old name', url: GITHUB }],
    accounts: [{ email: 'ada@example.org', given_name: 'Ada' }],
  });
  await writeChromiumProfile(edge, {
    id: 'Profile 2',
    bookmarks: [{ name: 'New name', url: GITHUB }],
  });
  await writeLocalState(edge, {
    'Profile 2': { name: 'Work', gaia_name: 'Grace Hopper', user_name: 'G@X.org' },
    Default: { name: 'Person 1' },
  });
  await run();
  await run();
  const { summary } = await run({ browserId: 'edge', profileId: 'Profile 2' });
  expect(summary.sources.map(({ source }) => source)).toEqual(['edge', 'chrome']);
  expect(summary.bookmarks).toMatchObject([{ title: 'New name' }]);
  expect(summary.topDomains).toMatchObject([{ title: 'New name', score: 6, bookmarks: 2 }]);

  expect(await getBrowserImportStatus()).toMatchObject({
    activeProfile: { displayName: 'Grace', email: 'g@x.org', importedBookmarks: 1 },
    browsers: [
      { id: 'chrome', profiles: [{ id: 'Default', displayName: 'Ada' }] },
      { id: 'edge', profiles: [{ id: 'Profile 2', name: 'Work', importedAt: summary.importedAt }] },
    ],
  });
  await writeChromiumProfile(edge, {});
  expect((await run({ browserId: 'edge' })).summary.profile).toMatchObject({ displayName: 'Grace' });
  expect((await getBrowserImportStatus()).activeProfile).toMatchObject({ displayName: 'Grace' });
  await rm(edge, { recursive: true });
  expect((await getBrowserImportStatus()).activeProfile).toMatchObject({ displayName: 'Ada' });
  expect(JSON.stringify(await getBrowserImportStatus())).not.toContain(chrome);
});

test('what an earlier version imported is taken over, and imported again in its place', async () => {
  const { chrome, store, run, readBrowserImportSummary } = await openTestImport();
  const summary = {
    source: 'google_chrome',
    importedAt: '2020-01-01T00:00:00.000Z',
    counts: { bookmarks: 40 },
  };
  await writeFile(store, JSON.stringify({ version: 1, summary }));
  expect(await readBrowserImportSummary()).toMatchObject({
    source: 'chrome',
    schemaVersion: 1,
    needsReimport: true,
    counts: { bookmarks: 40 },
  });
  await writeChromiumProfile(chrome, { bookmarks: [{ name: 'Code', url: GITHUB }] });
  expect((await run()).summary).toMatchObject({ needsReimport: false, counts: { bookmarks: 1 } });
});

test.each([
  [{ browserId: 'safari' }, 'browser_unsupported'],
  [{ profileId: 'Profile 9' }, 'profile_not_found'],
  [{}, 'bookmarks_unreadable'],
] as const)('%o is refused: %s', async (request, reason) => {
  const { chrome, run } = await openTestImport();
  const folder = await writeChromiumProfile(chrome);
  await unlink(join(folder, 'Bookmarks'));
  await symlink(join(folder, 'Preferences'), join(folder, 'Bookmarks'));
  await expect(run(request)).rejects.toThrow(reason);
});

test('a history that cannot be read leaves the bookmarks', async () => {
  const { chrome, run } = await openTestImport();
  const folder = await writeChromiumProfile(chrome, { bookmarks: [{ name: 'Code', url: GITHUB }] });
  await writeFile(join(folder, 'History'), 'This is no database.'.repeat(100));
  expect(await run()).toMatchObject({
    imported: { bookmarks: 1, history: 0 },
    warning: 'Google Chrome history could not be read, so Apps were chosen from bookmarks.',
  });
});

test('Safari comes from the host, within the limits', async () => {
  const bookmark = { title: 'Code', url: GITHUB, domain: 'github.com', folder: '' };
  const answer = { ok: true, bookmarks: [bookmark], history: [], historyUnreadable: true } as const;
  let data: Awaited<ReturnType<SafariSource['read']>> = answer;
  const profile = { id: 'Default', name: 'Default', displayName: '', email: '', nameEmailMatched: false };
  const safari: SafariSource = {
    profile: async () => ({ ...profile, hasBookmarks: true, hasHistory: true, accessRequired: null }),
    read: async () => data,
  };
  const { run } = await openTestImport({ platform: 'darwin', safari });
  const request = { browserId: 'safari', includeOpenTabs: true };
  expect(await run(request)).toMatchObject({
    imported: { bookmarks: 1 },
    openTabsUnreadable: true,
    warning: expect.stringMatching(/^Safari history/),
  });
  data = { ...answer, bookmarks: Array(501).fill(bookmark) };
  await expect(run(request)).rejects.toThrow('native_unavailable');
  data = { ok: false, reason: 'safari_folder_unreadable', message: 'No.' };
  await expect(run(request)).rejects.toThrow('safari_folder_unreadable');
});

test('the edition that must not read other applications’ files offers nothing', async () => {
  const { run, getBrowserImportStatus } = await openTestImport({ isMacAppStore: true });
  expect(await getBrowserImportStatus()).toMatchObject({ available: false, browsers: [], summary: null });
  await expect(run()).rejects.toThrow('unavailable_in_mac_app_store');
});
