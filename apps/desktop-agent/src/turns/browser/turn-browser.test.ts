import { expect, test } from 'vitest';

import { createPageReading, type PageReadingTools } from '../../browser/reading/page-reading.ts';
import { createFakeBrowser } from '../../testing/fake-browser.ts';
import { openTestTurn } from '../../testing/open-test-turn.ts';

const url = 'https://shop.test/cart';
const aboutTab = { activeBrowserPageId: 'tab-1', activeBrowserUrl: url, activePageContext: true };

test('a turn works on the tab it is about, and on no page without its lock', async () => {
  const { areas, page, steps } = createFakeBrowser({ id: 'tab-1', url });
  const other = { ...page, url: () => 'https://other.test' };
  const { ask } = await openTestTurn(async ({ activeBrowserPage, withBrowserPageLock }) => {
    expect(activeBrowserPage).toBe(page);
    await withBrowserPageLock(page, async () => steps.push('work'));
    await withBrowserPageLock(other, async () => {
      throw new Error('Not found.');
    }).catch(() => {});
    return null;
  }, areas);
  expect(await ask(aboutTab)).toMatchObject({ status: 200, body: { status: 'completed' } });
  expect(steps).toEqual([
    `lock ${url}`,
    'begin',
    'work',
    'settle',
    'release',
    'lock https://other.test',
    'release',
  ]);
});

test('a tab whose page did not load hinders only what is to be read there', async () => {
  const { areas, page } = createFakeBrowser({ id: 'tab-1', url: 'chrome-error://chromewebdata/' });
  const { reading, readPageContent } = createPageReading({
    ...({} as PageReadingTools),
    captureFor: () => undefined,
  });
  const { ask } = await openTestTurn(async (turn) => {
    expect(turn.activeBrowserPage).toBe(page);
    const read = [
      await reading.readPageForQuestion(page, url, 'What does it cost?'),
      await readPageContent({ action: 'read_page_content', parameters: {}, browserRuntime: null, turn }),
    ];
    const message = 'This page could not be loaded, so nothing on it can be read. Reload it first.';
    expect(read).toMatchObject([{ evidence: { visibleText: message } }, { ok: false, message }]);
    return null;
  }, areas);
  expect(await ask(aboutTab)).toMatchObject({ body: { status: 'completed' } });
});

test.each([
  ['was closed', { activeBrowserPageId: 'tab-2' }, 'The requested browser tab is unavailable.'],
  ['shows something else by now', { activeBrowserUrl: 'https://shop.test/' }, 'has navigated'],
])('a tab that %s is not worked on', async (_name, fields, message) => {
  const { ask, core } = await openTestTurn(undefined, createFakeBrowser({ id: 'tab-1', url }).areas);
  const { status, body } = await ask({ ...aboutTab, ...fields });
  expect([status, body.status]).toEqual([200, 'needs_input']);
  expect(body.assistantMessage).toContain(message);
  expect(core).not.toHaveBeenCalled();
});
