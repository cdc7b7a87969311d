import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PagesInBrowser, startPagesInBrowser } from '../../testing/pages-in-browser.ts';
import { readyHost } from '../../testing/ready-host.ts';

let pages: PagesInBrowser;
beforeAll(async () => {
  pages = await startPagesInBrowser();
});
afterAll(() => pages.close());

/** What the add menu of Home offers, and whether a task has one. */
async function offers(page: Page) {
  await page.locator('#start-attachment-add').click();
  const home = await page.getByRole('menuitem').locator('strong').allTextContents();
  await page.keyboard.press('Escape');
  const isHidden = await page
    .locator('#chat-attachment-add')
    .evaluate((button: HTMLElement) => button.hidden);
  return { home, task: !isHidden };
}

const bring = (page: Page, how: 'drop' | 'paste', text = '') =>
  page.locator('#start-command').evaluate(
    (field, [type, copied]) => {
      const files = new DataTransfer();
      files.items.add(new File(['a,b'], 'prices.csv'));
      if (copied) files.setData('text/plain', copied);
      const options = { bubbles: true, cancelable: true };
      field.dispatchEvent(
        type === 'drop'
          ? new DragEvent(type, { ...options, dataTransfer: files })
          : new ClipboardEvent(type, { ...options, clipboardData: files }),
      );
    },
    [how, text] as const,
  );

test('files are neither offered nor taken before somebody reads them, and both from then on', async () => {
  const policy = { count: 4, totalBytes: 1_000, textChars: 100 };
  const settings = { ok: true, policy, expiresAt: Date.now() + 3_600_000 };
  const page = await pages.open({ before: readyHost({ '/api/config/chat-attachments': settings }) });
  const chips = page.locator('#start-chat-attachments');
  const refusal = chips.getByText('Files can’t be attached yet');
  expect(await offers(page)).toEqual({ home: ['Private task'], task: false });

  await bring(page, 'paste', 'a,b');
  expect(await chips.isVisible()).toBe(false);
  for (const how of ['paste', 'drop'] as const) {
    await bring(page, how);
    await refusal.waitFor();
    await chips.getByRole('button', { name: 'Dismiss' }).click();
  }
  const sent = () => page.evaluate(() => window.OrvanRenderer.getFeature('chatAttachments')?.resolve());
  await bring(page, 'drop');
  expect(await sent()).toEqual([]);

  await page.evaluate(() => window.OrvanRenderer.getFeature('chatAttachments')?.setUnavailable(''));
  expect(await offers(page)).toEqual({ home: ['Attach files', 'Private task'], task: true });
  await bring(page, 'drop');
  expect(await sent()).toMatchObject([{ filename: 'prices.csv' }]);
});
