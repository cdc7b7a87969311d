import type { Page } from 'playwright-core';

import { startTestSite } from '#shell/testing/test-site.ts';
import { accessibilityFindings } from '../../apps/desktop-agent/renderer/testing/accessibility.ts';
import { expect, test } from '../fixture/test.ts';
import { consentBanners, pageWithBanner } from '../peers/consent-banners.ts';

const LONG = { timeout: 120_000, interval: 500 };

test.skipIf(!consentBanners)(
  'a consent banner is refused for the person, who finds it in the history, and a card acts on its page',
  async ({ launch }) => {
    await using web = await startTestSite({ '/shop': await pageWithBanner('klaro') });
    const application = launch({}, [`${web.origin}/start`]);
    const ui = await (await application.firstWindow()).page();
    await ui.getByRole('tab', { name: '/start', selected: true }).waitFor();
    const browser = await application.browser();
    async function find(fits: (page: Page) => boolean | Promise<boolean>): Promise<Page> {
      for (;;) {
        for (const page of browser.contexts().flatMap((context) => context.pages()))
          if (await Promise.resolve(fits(page)).catch(() => false)) return page;
        await new Promise((resolve) => setTimeout(resolve, 50));
      }
    }

    // On a new profile, whose access to the model nothing else has asked for yet.
    // In the site's settings, or in its data when a hint about them came before the press.
    const enable = ui.getByLabel('Enable Cookie Agent');
    // A page that is still arriving closes the menu again.
    async function openMenu(): Promise<boolean> {
      await ui.keyboard.press('Escape');
      await ui.click('#browser-notification-permission-root button');
      return enable.waitFor({ timeout: 5_000 }).then(
        () => true,
        () => false,
      );
    }
    await expect.poll(openMenu, LONG).toBe(true);
    await enable.click();
    await ui.getByText('Cookie Agent is on.', { exact: true }).waitFor();
    await ui.keyboard.press('Escape');
    // The first question of a new profile also opens its account, which takes as long as it takes.
    const judged = () =>
      ui.evaluate(async () => {
        const controls = [{ id: 'c1', role: 'button', text: 'Reject all' }];
        const body = { dialogText: 'Cookies?', controls };
        const answer = await window.OrvanApi.request('/api/cookies/consent-control', {
          method: 'POST',
          body,
        });
        const { ok, result } = (await answer.json()) as { ok: boolean; result?: unknown };
        return ok && result;
      });
    await expect.poll(judged, LONG).toMatchObject({ isConsentPrompt: true });

    const site = await find((page) => page.url() === `${web.origin}/start`);
    await site.goto(`${web.origin.replace('127.0.0.1', 'shop.localhost')}/shop`);
    await expect
      .poll(() => ui.evaluate(() => window.orvanBrowser?.getCookieAgentHistory?.()), LONG)
      .toMatchObject([{ host: 'shop.localhost', answer: 'reject' }]);
    expect(await site.evaluate(() => decodeURIComponent(document.cookie))).toBe('klaro={"counter":false}');

    const tabId = await ui.evaluate(
      async () => (await window.orvanBrowser?.listPages?.())?.pages[0]?.id ?? '',
    );
    const show = (id: string) =>
      ui.evaluate(
        (tabId) =>
          window.orvanBrowser?.showCookieToast?.({
            tabId,
            title: 'Cookie Agent is on',
            detail: 'Reload to apply it to what this page already loaded.',
            actions: [{ id: 'reload', label: 'Reload page', primary: true }],
            anchor: { right: 500, bottom: 60 },
          }),
        id,
      );
    expect(await show('another')).toEqual({ ok: false });
    const visits = () => web.requests.filter(({ url }) => url === '/shop').length;
    const before = visits();
    async function reloadFromCard(): Promise<number> {
      // It leaves by itself, perhaps before a busy machine gets to press its button.
      await show(tabId);
      const card = await find(async (page) => (await page.title()) === 'Site notice');
      await card
        .getByRole('button', { name: 'Reload page' })
        .click({ timeout: 5_000 })
        .catch(() => {});
      return visits();
    }
    await expect.poll(reloadFromCard, LONG).toBeGreaterThan(before);
    const card = await find(async (page) => (await page.title()) === 'Site notice');
    // It has left the screen, where no animation comes to its end.
    await card.emulateMedia({ reducedMotion: 'reduce' });
    expect(await accessibilityFindings(card)).toEqual([]);
  },
);
