import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { findBrowser } from '#shell/find-browser.mjs';
import { startTestSite } from '#shell/testing/test-site.ts';
import { accessibilityFindings } from '../../apps/desktop-agent/renderer/testing/accessibility.ts';
import { expect, test } from '../fixture/test.ts';

test.skipIf(process.platform === 'win32')(
  'a person sees what a site keeps, has its trackers blocked and its data cleared',
  async ({ launch, userDataFolder }) => {
    await using web = await startTestSite({
      '/shop': (_, response) =>
        response
          .setHeader('set-cookie', ['session=1; HttpOnly; Path=/', '_ga=1; Path=/; Max-Age=9999'])
          .setHeader('content-type', 'text/html')
          .end(`<!doctype html><title>Shop</title><script>localStorage.cart = '3'</script>
            <img src="http://stats.scorecardresearch.com/pixel">`),
    });
    // All of the web, as its proxy.
    const engine = join(userDataFolder, 'engine-behind-proxy');
    await writeFile(engine, `#!/bin/sh\nexec "${findBrowser()}" --proxy-server=${web.origin} "$@"\n`, {
      mode: 0o755,
    });
    const trackerRequests = () => web.requests.filter(({ url }) => url?.endsWith('/pixel')).length;
    const pageRequests = () => web.requests.filter(({ url }) => url?.endsWith('/shop'));

    const application = launch({ ORVAN_BROWSER: engine }, ['http://shop.test/shop']);
    const ui = await (await application.firstWindow()).page();
    await ui.getByRole('tab', { name: 'Shop', selected: true }).waitFor();
    await expect.poll(trackerRequests).toBe(1);

    // It was told of, so its button leads straight to the data.
    await ui.getByRole('button', { name: /^Site data: .* for shop\.test$/ }).click();
    const menu = ui.locator('#browser-notification-permission-menu');
    const row = (name: RegExp) => menu.getByRole('button', { name });
    await row(/^Cookies 1 functional · 1 tracking 2$/).click();
    await menu.getByRole('listitem').filter({ hasText: '_ga' }).getByText('Analytics').waitFor();
    expect(await accessibilityFindings(ui)).toEqual([]);
    await row(/^Back/).click();
    await row(/^Tracker requests .* 1$/).click();
    await menu.getByText('Analytics · 1 request · not blocked').waitFor();
    await row(/^Back/).click();

    await row(/^Enable Cookie Agent$/).click();
    await row(/^Reload page$/).click();
    await expect.poll(() => pageRequests().length).toBe(2);
    expect(pageRequests()[1]?.headers.cookie).toBe('session=1');
    // The menu shows what has been counted by the time it is opened.
    const report = () => ui.evaluate(() => window.orvanBrowser?.getSitePrivacy?.('http://shop.test'));
    await expect.poll(report).toMatchObject({ trackers: { blocked: 1 } });
    await ui.getByRole('button', { name: 'Cookies blocked for shop.test. Open site settings' }).click();
    expect(await accessibilityFindings(ui)).toEqual([]);
    await menu.getByRole('menuitem', { name: /^Site data & tracking/ }).click();
    await menu.getByText('1 tracker request blocked on this page').waitFor();
    expect(trackerRequests()).toBe(1);

    await row(/^Clear site data…$/).click();
    await row(/^Clear data$/).click();
    await menu.getByText(/^Cleared \d cookies?/).waitFor();
  },
);
