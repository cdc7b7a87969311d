// A profile that the engine itself has written, imported while it runs and afterwards.
import { createHash } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { expect, onTestFinished, test, vi } from 'vitest';

import { findBrowser } from '#shell/testing/shared-browser.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import { openTestImport } from './open-test-import.ts';

/** The page that shows the browser's bookmarks may change them. */
declare const chrome: {
  bookmarks: { create(bookmark: { parentId: string; title: string; url?: string }): Promise<{ id: string }> };
};

/**
 * Covers the path and content of each file, so a file that is added, removed, renamed or changed
 * gives another digest. Empty folders don't count.
 */
async function digest(folder: string): Promise<string> {
  const hash = createHash('sha256');
  const files = await readdir(folder, { recursive: true, withFileTypes: true });
  const paths = files.filter((file) => file.isFile()).map((file) => join(file.parentPath, file.name));
  // Sorted because the order of a directory listing isn't guaranteed, and another order would
  // change the hash.
  for (const path of paths.sort()) hash.update(path).update(await readFile(path));
  return hash.digest('hex');
}

test('bookmarks, history and open tabs arrive from a browser that runs and from one that has ended', async () => {
  // `root` is where the import looks for Chrome in the temporary home, so launching the browser on
  // it makes its profile the one that is found.
  const { chrome: root, run, getBrowserImportStatus } = await openTestImport();
  await using site = await startTestSite();
  const browser = await chromium.launchPersistentContext(root, {
    executablePath: findBrowser(),
    args: ['--no-sandbox'],
  });
  // Ends the browser also when an expectation fails before the test closes it.
  onTestFinished(() => browser.close());

  const [page] = browser.pages();
  await page!.goto('chrome://bookmarks');
  await page!.evaluate(async (url) => {
    const folder = await chrome.bookmarks.create({ parentId: '1', title: 'Work' });
    await chrome.bookmarks.create({ parentId: folder.id, title: 'Plans', url });
  }, `${site.origin}/plans`);
  await page!.goto(`${site.origin}/first`);
  await (await browser.newPage()).goto(`${site.origin}/second`);

  // Two visits are expected, since `/plans` is bookmarked but never opened. It runs repeatedly,
  // and the summary still holds one bookmark because a repeated import merges equal ones.
  async function expectEverything() {
    const { imported, openTabs, openTabsUnreadable, warning, summary } = await run({ includeOpenTabs: true });
    expect({ imported, openTabsUnreadable, warning }).toEqual({
      imported: { bookmarks: 1, history: 2 },
      openTabsUnreadable: false,
      warning: undefined,
    });
    expect(openTabs?.map(({ url }) => url)).toEqual([`${site.origin}/first`, `${site.origin}/second`]);
    expect(summary.bookmarks).toMatchObject([
      { title: 'Plans', url: `${site.origin}/plans`, folder: expect.stringMatching(/.+ \/ Work$/) },
    ]);
  }

  // The browser writes when it finds the time.
  await vi.waitFor(expectEverything, { timeout: 90_000, interval: 500 });
  await browser.close();

  // Taken once the browser has ended and can't write any more, so a difference at the end could
  // only come from the status call or the import.
  const before = await digest(root);
  expect((await getBrowserImportStatus()).browsers).toMatchObject([
    { id: 'chrome', profiles: [{ id: 'Default', hasBookmarks: true, hasHistory: true }] },
    { id: 'edge', profiles: [] },
  ]);
  await expectEverything();
  expect(await digest(root)).toBe(before);
});
