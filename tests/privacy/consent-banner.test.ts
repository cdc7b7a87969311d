import type { Page } from 'playwright-core';

import { startTestSite } from '#shell/testing/test-site.ts';
import { accessibilityFindings } from '../../apps/desktop-agent/renderer/testing/accessibility.ts';
import { expect, test } from '../fixture/test.ts';
import { consentBanners, pageWithBanner } from '../peers/consent-banners.ts';

test.skipIf(!consentBanners)(
  'a consent banner is refused for the person, who is told of it and finds it in the history',
  async ({ launch }) => {
    await using web = await startTestSite({ '/shop': await pageWithBanner('klaro') });
    const address = `${web.origin.replace('127.0.0.1', 'shop.localhost')}/shop`;
    const application = launch({}, [address]);
    const ui = await (await application.firstWindow()).page();
    await ui.getByRole('tab', { name: 'Shop', selected: true }).waitFor();
    const browser = await application.browser();
    async function find(fits: (page: Page) => boolean | Promise<boolean>): Promise<Page> {
      for (;;) {
        for (const page of browser.contexts().flatMap((context) => context.pages()))
          if (await Promise.resolve(fits(page)).catch(() => false)) return page;
        await new Promise((resolve) => setTimeout(resolve, 50));
      }
    }

    // As the switches of the agent's panel do.
    await ui.evaluate(async () => {
      await window.OrvanApi.request('/api/cookies/ai-access', { method: 'POST' });
      await window.orvanBrowser?.updateCookieControls?.({ enabled: true });
    });
    const site = await find((page) => page.url() === address);
    await site.reload();
    const card = await find(async (page) => (await page.title()) === 'Site notice');
    await card.getByRole('status').getByText('Optional cookies rejected').waitFor();
    expect(await accessibilityFindings(card)).toEqual([]);
    expect(await site.evaluate(() => decodeURIComponent(document.cookie))).toBe('klaro={"counter":false}');
    expect(await ui.evaluate(() => window.orvanBrowser?.getCookieAgentHistory?.())).toMatchObject([
      { host: 'shop.localhost', answer: 'reject' },
    ]);

    // A card's button acts on the page that the card is about.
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
    expect(await show(tabId)).toEqual({ ok: true });
    const { length } = web.requests;
    // The card goes before the button is up again.
    await card
      .getByRole('button', { name: 'Reload page' })
      .click()
      .catch(() => {});
    await expect.poll(() => web.requests.length).toBeGreaterThan(length);
  },
);
