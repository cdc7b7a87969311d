/*
 * Runs `windowPage` and `removeAnonymousAccount` in a real browser page, with a small stub in
 * place of a running build. The stub takes only the text of the call that `windowPage` has put
 * together and evaluates it in that page. Both kinds of test share the one page and use its title
 * as a record: of clicks in the first, of the last request in the others.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';

import { sharedBrowser } from '#shell/testing/shared-browser.ts';
import type { RunningHost } from './host.ts';
import { removeAnonymousAccount, windowPage } from './window-page.ts';

let page: Page;
beforeAll(async () => {
  page = await (await sharedBrowser()).newPage();
});
afterAll(() => page.close());

/** A host with one window, which shows the page. */
const host = {
  // The operation is dropped, so the search for a window by its id doesn't run here and the 1
  // given to `windowPage` has no effect.
  run: (_operation: unknown, { call }: { call: string }) => page.evaluate(call),
} as unknown as RunningHost;

test('a control is clicked only where a person could click it', async () => {
  // Neither box has an offset, so both begin at the same corner. The button's centre, 40 by 15
  // from there, lies under the later 60 by 60 cover.
  await page.setContent(`<title>0</title>
    <button style="position: absolute; width: 80px; height: 30px" onclick="document.title++"><i>Home</i></button>
    <div id="cover" style="position: absolute; width: 60px; height: 60px"></div>`);
  const home = windowPage(host, 1).locator('button').first();
  // With 1 ms `wait` makes one attempt, pauses for 250 ms and finds its time over, so the message
  // holds the reason of that attempt.
  const refused = (reason: string) =>
    expect(home.click({ timeout: 1 })).rejects.toThrow(
      `Native Home control: page.evaluate: Error: ${reason}`,
    );

  await refused('button is covered');
  await page.locator('#cover').evaluate((cover) => cover.remove());
  for (const [style, reason] of [
    ['visibility: hidden', 'button is hidden'],
    ['display: none', 'button has no size'],
  ] as const) {
    // The new style replaces the whole attribute, so the old one is kept and put back before the
    // next case.
    const shown = await page.locator('button').getAttribute('style');
    await page.locator('button').evaluate((button, text) => button.setAttribute('style', text), style);
    await refused(reason);
    await page.locator('button').evaluate((button, text) => button.setAttribute('style', text ?? ''), shown);
  }
  // Still 0: none of the three refused attempts has clicked.
  expect(await page.title()).toBe('0');
  await home.click({ timeout: 60_000 });
  expect(await page.title()).toBe('1');
});

const ANONYMOUS = { connected: true, primaryEmail: null, verified: false };

test.for([
  { name: 'the anonymous one', account: ANONYMOUS, removed: true },
  { name: 'one with an address', account: { ...ANONYMOUS, primaryEmail: 'a@b.test' }, removed: false },
  { name: 'a verified one', account: { ...ANONYMOUS, verified: true }, removed: false },
  { name: 'one that is not connected', account: { ...ANONYMOUS, connected: false }, removed: false },
])('of the hosted accounts only the anonymous one is removed: $name', async ({ account, removed }) => {
  // Stands in for the page's own API. A DELETE would overwrite the title that the GET before it
  // has set.
  await page.evaluate((answer) => {
    const request = async (path: string, { method = 'GET' } = {}) => {
      document.title = `${method} ${path}`;
      return { json: async () => (method === 'GET' ? { ok: true, account: answer } : { ok: true }) };
    };
    Object.assign(window, { OrvanApi: { request } });
  }, account);
  const check = await windowPage(host, 1).evaluate(removeAnonymousAccount, { detailed: true });

  expect(await page.title()).toBe(removed ? 'DELETE /api/release/access' : 'GET /api/account');
  if (removed) expect(check).toEqual({ anonymous: true, deleted: true });
  else expect(check).toMatchObject({ anonymous: false, emailPresent: account.primaryEmail !== null });
  // The address was in the answer that the page got, but may not be in what leaves the page.
  expect(JSON.stringify(check)).not.toContain('b.test');
});
