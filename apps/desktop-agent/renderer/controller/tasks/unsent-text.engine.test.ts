import { afterAll, beforeAll, expect, test } from 'vitest';
import { type PagesInBrowser, startPagesInBrowser } from '../../testing/pages-in-browser.ts';
import { readyHost } from '../../testing/ready-host.ts';

let pages: PagesInBrowser;
beforeAll(async () => {
  pages = await startPagesInBrowser();
});
afterAll(() => pages.close());

test('what was typed on Home outlives its page, until it is made private', async () => {
  const page = await pages.open({ before: readyHost() });
  const field = page.locator('#start-command:focus');
  await field.waitFor();
  await page.keyboard.type('half a');
  await page.goto(`${pages.origin}/?runtime-passive=1`);
  await page.goto(pages.origin);
  await field.waitFor();
  await page.keyboard.type(' thought');
  expect(await field.inputValue()).toBe('half a thought');

  await page.getByRole('button', { name: 'Add to prompt' }).click();
  await page.getByRole('menuitem', { name: 'Private task' }).click();
  await page.reload();
  await field.waitFor();
  expect(await field.inputValue()).toBe('');
});
