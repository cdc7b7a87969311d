/*
 * Drives the real desktop application through its windows, to check that Spaces keep their apps
 * and tabs apart and that Home greets a newcomer. The first test is one long story: each step
 * starts from the apps and tabs that the steps before it left, so none can be moved or dropped
 * alone. The helpers act by visible names and wait for the outcome, and expectSpace then polls the
 * sidebar until the whole picture fits. The second test has an application of its own and goes
 * through Home largely by keyboard and focus.
 */
import type { Locator, Page } from 'playwright-core';
import { vi } from 'vitest';

import { accessibilityFindings } from '../../apps/desktop-agent/renderer/testing/accessibility.ts';
import type { TestApplication } from '../fixture/application.ts';
import { expect, test } from '../fixture/test.ts';
import { serveSites } from './home-fixture.ts';

/**
 * For a whole test: five times what a single PATIENT wait may take.
 */
const timeout = 300_000;
const PATIENT = { timeout: 60_000 };

/**
 * Exact, since a name otherwise matches any button that merely contains it. Tabs are matched
 * loosely instead, so '/map' finds a tab whose name holds more than the path.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const tab = (page: Page, name: string) => page.getByRole('tab', { name });

/** The window's Space, its apps and its tabs of websites. */
async function expectSpace(page: Page, name: string, apps: string[], tabs: string[]): Promise<void> {
  // Apps are compared in their order, tabs as a set, so neither the order of tabs nor two with the
  // same title make a difference. Only titles with a slash are read, which leaves an empty 'New
  // tab' out of the count.
  const read = async () => [
    await page.locator('.sidebar-space-quick-button.is-active').textContent(),
    await page.locator('#saved-apps .rail-label').allTextContents(),
    new Set(await page.locator('.browser-tab-title', { hasText: '/' }).allTextContents()),
  ];
  // The three parts are read one after another, so a single reading may mix the old Space with the
  // new one. Polling repeats it until all of them fit together.
  await expect.poll(read, PATIENT).toEqual([name, apps, new Set(tabs)]);
}

async function openWindow(application: TestApplication): Promise<Page> {
  const page = await (await application.firstWindow()).page();
  // An inert page takes no clicks and no focus, so nothing may be pressed before this.
  await page.locator('main.app:not([inert])').waitFor();
  return page;
}

async function goTo(page: Page, url: string): Promise<void> {
  await page.locator('#browser-address').fill(url);
  await page.locator('#browser-address').press('Enter');
  // Relies on the page's title containing its path: for an address that ends in '/mail', a
  // selected tab with '/mail' in its name must appear.
  await page.getByRole('tab', { name: new URL(url).pathname, selected: true }).waitFor();
}

async function openTab(page: Page, space: string, url: string): Promise<void> {
  await button(page, `New tab in ${space}`).click();
  // The new tab takes the address field over when it opens. Filling it before it has the focus
  // could still send the tab before it to the address.
  await page.locator('#browser-address:focus').waitFor();
  await goTo(page, url);
}

/**
 * A real drag with the mouse. The label on the Space's button is awaited before the mouse is let
 * go, so it also checks what the drop is announced to do: 'Move here' for a tab, 'Move app' or
 * 'Add app' for an app.
 */
async function dropOn(page: Page, source: Locator, space: string, label: string): Promise<void> {
  await source.hover();
  await page.mouse.down();
  await page.mouse.move(40, 90, { steps: 3 });
  // Two moves over the target, at 10 and at 14, because one alone doesn't reliably make the
  // browser report a drag over it.
  for (const x of [10, 14]) await button(page, `Switch to ${space}`).hover({ position: { x, y: 12 } });
  await page.locator(`.sidebar-space-quick-button[data-drop-label="${label}"]`).waitFor();
  await page.mouse.up();
}

/** As fast as the engine tells it: of the drag's end, and of no drop. */
async function pullOn(page: Page, source: Locator, space: string): Promise<void> {
  const target = await button(page, `Switch to ${space}`).boundingBox();
  await source.evaluate(
    (tab, { x, y }) => {
      // Both events are sent in one go, with no dragover or drop between them, so the Space can
      // only be found from where the drag ended. The bare screenX and screenY are the window's own
      // place on the screen, which keeps the end inside the window.
      const from = tab.getBoundingClientRect();
      const about = { bubbles: true, cancelable: true, dataTransfer: new DataTransfer() };
      const start = { clientX: from.x + 5, clientY: from.y + 5 };
      tab.dispatchEvent(new DragEvent('dragstart', { ...about, ...start }));
      const end = { clientX: x + 10, clientY: y + 10, screenX: screenX + x, screenY: screenY + y };
      tab.dispatchEvent(new DragEvent('dragend', { ...about, ...end }));
    },
    { x: target?.x ?? 0, y: target?.y ?? 0 },
  );
}

test('a Space is made, takes tabs and apps, and is deleted in two windows with nothing lost', {
  timeout,
}, async ({ launch }) => {
  const site = await serveSites();
  const application = launch();
  const page = await openWindow(application);
  await openTab(page, 'Work', site('mail', '/mail'));
  await page.getByTitle('Save this site to Work').click();
  // Who leaves the empty tab with Escape doesn't want the app any more: the next site there is only visited.
  await button(page, 'Add app to Work').click();
  await page.getByText('Enter a URL. The App will be added to Work.').waitFor();
  await page.locator('#browser-address').press('Escape');
  // The same tab goes on to /map. That it was only visited shows below, where Work still has /mail
  // as its one app.
  await goTo(page, site('map', '/map'));
  // The list of tasks is no website, though the last one lies behind it.
  await page.getByTitle('Save this site to Work').waitFor();
  await button(page, 'Tasks').click();
  await page.getByTitle('Save this site to Work').waitFor({ state: 'hidden' });
  await tab(page, '/map').click();
  await page.getByTitle('Save this site to Work').waitFor();
  await expectSpace(page, 'Work', ['/mail'], ['/mail', '/map']);

  await button(page, 'Show all Spaces. Current Space: Work.').click();
  await button(page, 'New space').click();
  await page.getByLabel('Space name').fill('Trip');
  await page.keyboard.press('Enter');
  // Typed without waiting for the new Space, one key every 30 ms, so that keys arrive while it is
  // being made. The whole sentence must still end up in the command field.
  await page.keyboard.type('Plan a picnic for ten people', { delay: 30 });
  await expectSpace(page, 'Trip', [], []);
  await expect.poll(() => page.locator('#start-command').inputValue()).toBe('Plan a picnic for ten people');
  await page.locator('#start-command').fill('');

  // "Add app" waits for the end of a sign-in, for nobody to look, and what it saves lives only in this Space.
  await button(page, 'Add app to Trip').click();
  await page.locator('#browser-address:focus').waitFor();
  await goTo(page, site('accounts', '/login'));
  // It has to be in the page but not visible, hence 'attached'.
  await page
    .getByText('Finish signing in. Trip will save the App after login.')
    .waitFor({ state: 'attached' });
  await goTo(page, site('hotel', '/hotel'));
  // Another tab is selected so that /hotel is out of sight. The empty tab has no slash in its
  // title and isn't counted below.
  await tab(page, 'New tab').click();
  await expectSpace(page, 'Trip', ['/hotel'], ['/hotel']);
  await button(page, 'Switch to Work').click();
  await expectSpace(page, 'Work', ['/mail'], ['/mail', '/map']);
  // Each Space keeps its own selected tab: /map was the one in use when Work was left.
  await page.getByRole('tab', { name: '/map', selected: true }).waitFor();

  // The window follows what is dropped, so after each drop the target is the active Space.
  await dropOn(page, tab(page, '/map'), 'Trip', 'Move here');
  await expectSpace(page, 'Trip', ['/hotel'], ['/map', '/hotel']);
  await pullOn(page, tab(page, '/map'), 'Work');
  await expectSpace(page, 'Work', ['/mail'], ['/mail', '/map']);
  await pullOn(page, tab(page, '/map'), 'Trip');
  await expectSpace(page, 'Trip', ['/hotel'], ['/map', '/hotel']);
  // A tab whose drag ends with no drop could be taken for one pulled out of the window. Neither of
  // the quick pulls has opened a second one.
  expect(await application.windows()).toHaveLength(1);
  // Moving takes the app out of Trip but leaves its open tab there, which is why /hotel is still
  // among Trip's tabs further down.
  await dropOn(page, button(page, 'Open /hotel'), 'Work', 'Move app');
  await expectSpace(page, 'Work', ['/mail', '/hotel'], ['/mail']);
  // Unlike the move before, this adds: Trip gets /mail and Work keeps it, as the next look at Work
  // confirms.
  await dropOn(page, button(page, 'Open /mail'), 'Trip', 'Add app');
  await expectSpace(page, 'Trip', ['/mail'], ['/map', '/hotel']);

  // The app opens anew here, although Work has a tab at its address.
  await button(page, 'Open /mail').click();
  await page.getByRole('tab', { name: '/mail', selected: true }).waitFor();
  await button(page, 'Switch to Work').click();
  await expectSpace(page, 'Work', ['/mail', '/hotel'], ['/mail']);
  await button(page, 'Switch to Trip').click();
  await expectSpace(page, 'Trip', ['/mail'], ['/map', '/hotel', '/mail']);

  // Makes a tab in the active Space without selecting it and at once detaches it into a window of
  // its own. The Space's id is read from its button in the sidebar.
  await page.evaluate(
    async (url) => {
      const created = await window.orvanBrowser?.create?.({
        url,
        activate: false,
        spaceId: document.querySelector<HTMLElement>('.is-active[data-open-space]')?.dataset.openSpace,
      });
      await window.orvanBrowser?.detachPage?.(created?.id ?? '');
    },
    site('train', '/train'),
  );
  // While there is no second window, the index yields undefined and the call on it throws, which
  // makes waitFor try again.
  const other = await vi.waitFor(async () => (await application.windows())[1]!.page(), PATIENT);
  await expectSpace(other, 'Trip', ['/mail'], ['/train']);

  await button(page, 'Show all Spaces. Current Space: Trip.').click();
  await page.getByRole('menuitem', { name: 'Edit Trip name and color' }).click();
  await button(page, 'Delete Space').click();
  // The three tabs are /map, /hotel and /mail of this window. The /train tab of the other window
  // isn't counted, yet it moves to Personal as well.
  await page.getByText("Trip has 1 app and 3 open tabs. This can't be undone.").waitFor();
  await page.getByLabel('Move to', { exact: true }).selectOption('Personal');
  await button(page, 'Delete Space').click();
  await page.getByText('Trip deleted. 1 app and 3 open tabs moved to Personal.').waitFor();
  await expectSpace(page, 'Personal', ['/mail'], ['/map', '/hotel', '/mail']);
  await expectSpace(other, 'Personal', ['/mail'], ['/train']);
  // The other window must drop the deleted Space too, without anything being pressed there.
  await button(other, 'Switch to Trip').waitFor({ state: 'detached' });

  await application.quit();
  // A second start after the quit: the Space and the moved tabs have to come back from what was
  // stored.
  const again = await openWindow(launch());
  await button(again, 'Current Space Personal').waitFor();
  await again.getByRole('tab', { name: '/hotel' }).waitFor();
});

test('Home offers a newcomer quick actions and an invitation link', { timeout }, async ({
  application,
  service,
}) => {
  const page = await openWindow(application);
  await page.getByRole('region', { name: 'Quick actions' }).getByText('Ask any website').waitFor();

  // The first request for the link gets lost, so that the way through 'Try again' is taken.
  service.interfere('/usage/v1/referrals', { lost: true });
  await button(page, 'Invite a friend').click();
  // Both buttons are looked for only while focused. The focus must go to 'Try again' after the
  // failure and to 'Copy link' after the success, or somebody with just a keyboard is stuck.
  await page.locator('button:focus', { hasText: 'Try again' }).press('Enter');
  await page.locator('button:focus', { hasText: 'Copy link' }).waitFor();
  expect(await page.getByRole('textbox', { name: 'Invitation link' }).inputValue()).toMatch(
    /^https:.*\/invite\/\?ref=[\w-]+$/,
  );
  await page.keyboard.press('Enter');
  await page.getByText('Link copied. Ready to share.').waitFor();
  expect(await accessibilityFindings(page, '.invite-friends')).toEqual([]);
  await page.keyboard.press('Escape');
  // Closing gives the focus back to the button that opened the invitation.
  await page.locator('[aria-label="Invite a friend"]:focus').waitFor();

  // Nothing is connected, so there is no menu of it.
  expect(await page.getByRole('button', { name: 'Connected' }).count()).toBe(0);

  // Home is also what a new task begins on.
  await page.keyboard.press('Control+n');
  await page.locator('.is-task-draft').waitFor();
  await page.getByText('Ask any website').click();
  await page.getByRole('tab', { name: 'Ask about a website' }).waitFor();
});
