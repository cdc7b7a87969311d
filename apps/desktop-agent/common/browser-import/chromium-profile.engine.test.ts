// A profile that the engine itself has written, read while it runs and afterwards.
import { createHash } from 'node:crypto';
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { expect, onTestFinished, test, vi } from 'vitest';

import { findBrowser } from '#shell/find-browser.mjs';
import { startTestSite } from '#shell/testing/test-site.ts';
import { detectChromiumProfiles, readChromiumBookmarks, readChromiumHistory } from './chromium.ts';
import { readChromiumOpenTabs } from './open-tabs.ts';

/** The page with the browser's own bookmarks may change them. */
declare const chrome: {
  bookmarks: { create(bookmark: { parentId: string; title: string; url?: string }): Promise<{ id: string }> };
};

const SOURCES = ['Bookmarks', 'History', 'History-journal', 'Sessions'];

async function digest(profile: string): Promise<string> {
  const sessions = await readdir(join(profile, 'Sessions'));
  const files = [...SOURCES.slice(0, -1), ...sessions.map((name) => join('Sessions', name))];
  const hash = createHash('sha256');
  for (const file of files) hash.update(file).update(await readFile(join(profile, file)).catch(() => ''));
  return hash.digest('hex');
}

test('bookmarks, history and open tabs are read from a browser that runs and from one that has ended', async () => {
  await using site = await startTestSite();
  const root = await mkdtemp(join(tmpdir(), 'chromium-'));
  onTestFinished(() => rm(root, { recursive: true, force: true, maxRetries: 5 }));
  const browser = await chromium.launchPersistentContext(root, {
    executablePath: findBrowser(),
    args: ['--no-sandbox'],
  });
  onTestFinished(() => browser.close());

  const [page] = browser.pages();
  await page!.goto('chrome://bookmarks');
  await page!.evaluate(async (url) => {
    const folder = await chrome.bookmarks.create({ parentId: '1', title: 'Work' });
    await chrome.bookmarks.create({ parentId: folder.id, title: 'Plans', url });
  }, `${site.origin}/plans`);
  await page!.goto(`${site.origin}/first`);
  await (await browser.newPage()).goto(`${site.origin}/second`);

  const expectEverything = async (profile: string) => {
    expect(await readChromiumBookmarks(profile)).toMatchObject([
      { title: 'Plans', url: `${site.origin}/plans`, folder: expect.stringMatching(/.+ \/ Work$/) },
    ]);
    const history = await readChromiumHistory(profile, 25);
    expect(history.map(({ title, visitCount }) => [title, visitCount]).sort()).toEqual([
      ['/first', 1],
      ['/second', 1],
    ]);
    const visited = Date.parse(history[0]!.lastVisitedAt!);
    expect(Math.abs(Date.now() - visited)).toBeLessThan(600_000);
    expect((await readChromiumOpenTabs(profile)).map(({ url }) => url)).toEqual([
      `${site.origin}/first`,
      `${site.origin}/second`,
    ]);
  };

  const profile = join(root, 'Default');
  // The browser writes when it finds the time.
  await vi.waitFor(() => expectEverything(profile), { timeout: 90_000, interval: 500 });
  await browser.close();

  const before = await digest(profile);
  expect(await detectChromiumProfiles([join(root, 'nothing'), root])).toMatchObject([
    { id: 'Default', hasBookmarks: true, hasHistory: true },
  ]);
  await expectEverything(profile);
  expect(await digest(profile)).toBe(before);
});
