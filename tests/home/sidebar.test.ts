import type { Page } from 'playwright-core';
import { vi } from 'vitest';

import type { SavedApp } from '#shared/home/contract.ts';
import { accessibilityFindings } from '../../apps/desktop-agent/renderer/testing/accessibility.ts';
import type { TestApplication } from '../fixture/application.ts';
import { expect, test } from '../fixture/test.ts';
import { askRuntime, serveSites } from './home-fixture.ts';

const timeout = 240_000;

async function openWithApps(application: TestApplication, titles: readonly string[]) {
  const site = await serveSites();
  const page = await (await application.firstWindow()).page();
  await page.locator('#start-command:focus').waitFor();
  for (const title of titles) await askRuntime(page, 'POST', '/api/saved-apps', { title, url: site(title) });
  await page.evaluate("OrvanRenderer.getFeature('savedApps').refreshSavedApps()");
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
  return { page, site, button };
}

/** The rail from top to bottom; an app in a folder has a dash before it. */
function rows(page: Page): Promise<string[]> {
  return page
    .locator('#saved-apps li > :not(.ui-popover, fieldset) .rail-label')
    .evaluateAll((labels) =>
      labels.map((label) => (label.closest('.saved-app-folder-items') ? '-' : '') + label.textContent),
    );
}

async function chooseLayout(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'Sidebar layout' }).click();
  await page.getByRole('menuitemradio', { name }).click();
}

test('apps are opened, filed, reordered and removed, by pointer and by keyboard, and bookmarks are kept', {
  timeout,
}, async ({ application }) => {
  const { page, site, button } = await openWithApps(application, ['Mail', 'Notes', 'Wiki']);
  await chooseLayout(page, 'Expanded');
  await button('Add folder to Work').click();
  await page.getByLabel('Folder name').fill('Docs');
  await page.keyboard.press('Enter');
  await expect.poll(() => rows(page)).toEqual(['Docs', 'Mail', 'Notes', 'Wiki']);

  // After a quick pull the engine knows of nothing but the entry, and drops where that was welcome.
  const isWelcome = await button('Open Wiki').evaluate((app) => {
    const folder = document.querySelector('.saved-app-folder-toggle');
    const { top = 0, height = 0 } = folder?.getBoundingClientRect() ?? {};
    const at = {
      bubbles: true,
      cancelable: true,
      clientY: top + height / 2,
      dataTransfer: new DataTransfer(),
    };
    app.dispatchEvent(new DragEvent('dragstart', at));
    const isTaken = folder?.dispatchEvent(new DragEvent('dragenter', at)) === false;
    folder?.dispatchEvent(new DragEvent('dragleave', at));
    app.dispatchEvent(new DragEvent('dragend', at));
    return isTaken;
  });
  expect(isWelcome).toBe(true);
  await button('Open Wiki').dragTo(button('Docs, 0 apps'));
  await expect.poll(() => rows(page)).toEqual(['Docs', '-Wiki', 'Mail', 'Notes']);
  await button('Open Notes').dragTo(button('Open Mail'), { targetPosition: { x: 40, y: 4 } });
  await expect.poll(() => rows(page)).toEqual(['Docs', '-Wiki', 'Notes', 'Mail']);

  await button('Open Mail').focus();
  for (const _ of [1, 2]) {
    await page.locator('[aria-label="Open Mail"]:focus').waitFor();
    await page.keyboard.press('Alt+ArrowUp');
  }
  await expect.poll(() => rows(page)).toEqual(['Mail', 'Docs', '-Wiki', 'Notes']);
  await button('Open Notes').press('Shift+F10');
  await page.locator('[role=menuitem]:focus', { hasText: 'Move to Docs' }).waitFor();
  for (const colorScheme of ['dark', 'light'] as const) {
    await page.evaluate(`OrvanTheme.apply('${colorScheme}')`);
    expect(await accessibilityFindings(page, '.sidebar-head', '#sidebar')).toEqual([]);
  }
  await page.keyboard.press('Enter');
  await expect.poll(() => rows(page)).toEqual(['Mail', 'Docs', '-Notes', '-Wiki']);

  // It opens where it was left, and a second click makes no second tab.
  await button('Open Mail').click();
  await page.locator('[aria-label="Open Mail"][aria-current=page]').waitFor();
  const address = page.getByRole('combobox', { name: 'Address' });
  await address.fill(site('mail', '/inbox'));
  await address.press('Enter');
  const mail = async () => (await askRuntime<{ apps: SavedApp[] }>(page, 'GET', '/api/saved-apps')).apps[0];
  await expect.poll(mail).toMatchObject({ lastVisitedUrl: site('mail', '/inbox') });
  // A press counts also when the hand slips. On a busy machine it may last so long that it is a drag.
  const { x = 0, y = 0 } = (await button('Open Wiki').boundingBox()) ?? {};
  await vi.waitFor(async () => {
    await page.mouse.move(x + 20, y + 10);
    await page.mouse.down();
    await page.mouse.move(x + 26, y + 11, { steps: 3 });
    await page.mouse.up();
    await page.locator('[aria-label="Open Wiki"][aria-current=page]').waitFor({ timeout: 5_000 });
  });
  await button('Open Mail').click();
  await page.locator('[aria-label="Open Mail"][aria-current=page]').waitFor();
  expect(await page.evaluate(async () => (await window.orvanBrowser?.listPages?.())?.pages.length)).toBe(2);

  await button('More browser actions').click();
  await page.getByRole('menuitem', { name: 'Bookmarks and lists' }).click();
  await button('Add bookmark').click();
  await page.locator('#bookmark-add-url:focus').waitFor();
  await page.keyboard.type(`${site('news')}\n`);
  await page.getByText('1 bookmark', { exact: true }).waitFor();
  expect(await accessibilityFindings(page, '#bookmarks-panel')).toEqual([]);
  await button('Close bookmarks').click();

  await button('Open Wiki').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Remove from Apps' }).click();
  await button('Remove app').click();
  await expect.poll(() => rows(page)).toEqual(['Mail', 'Docs', '-Notes']);
  await page.reload();
  await expect.poll(() => rows(page)).toEqual(['Mail', 'Docs', '-Notes']);

  await button('Go to Home tab').click();
  await page.locator('#start-command').fill('Notes');
  await page.getByRole('option', { name: /notes\.localhost/ }).waitFor();
});

test('the web page follows the rail as it is resized, hidden, revealed and moved to the top', {
  timeout,
}, async ({ application }) => {
  const { page, button } = await openWithApps(application, ['Mail']);
  await button('Open Mail').click();
  const browser = await application.browser();
  const findMail = () =>
    browser
      .contexts()
      .flatMap((context) => context.pages())
      .find((one) => one.url().includes('mail.'));
  await expect.poll(findMail).toBeDefined();
  const taken = async () =>
    (await page.evaluate(() => innerWidth)) - (await findMail()!.evaluate(() => innerWidth));
  await expect.poll(taken).toBe(72);

  await page.mouse.move(68, 400);
  await page.mouse.down();
  await page.mouse.move(296, 400, { steps: 4 });
  await page.mouse.up();
  await expect.poll(taken).toBe(300);
  expect(await page.evaluate(() => window.orvanBrowser?.getUiPreference?.('sidebarWidth'))).toBe('300');

  await button('Hide sidebar').click();
  await expect.poll(taken).toBe(8);
  await page.mouse.move(2, 400);
  await expect.poll(taken).toBe(300);
  await page.mouse.move(600, 60);
  await expect.poll(taken).toBe(8);
  await button('Show sidebar').click();

  await chooseLayout(page, 'Sidebar on top');
  await expect.poll(taken).toBe(0);
  await button('All apps').click();
  await page.getByRole('searchbox', { name: 'Find saved apps' }).fill('wiki');
  await page.getByText('No apps match your search.').waitFor();
  expect(await accessibilityFindings(page, '.sidebar-head', '#sidebar')).toEqual([]);
  await chooseLayout(page, 'Sidebar on left');
  await expect.poll(taken).toBe(300);
});
