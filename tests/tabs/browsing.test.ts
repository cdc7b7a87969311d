import type { Page } from 'playwright-core';

import { startTestSite } from '#shell/testing/test-site.ts';
import { answeredPlan } from '../../services/hosted/ai/conversation-plan.ts';
import type { TestApplication } from '../fixture/application.ts';
import { said, say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';

const HOME = '__orvanta_home__';
const PATIENT = { timeout: 60_000 };

test('after a hundred quick switches, opens and closes, strip, address box and screen name the same tab', async ({
  application,
  service,
}) => {
  await using site = await startTestSite();
  service.reply('planConversationTurn', ({ facts }) => answeredPlan(facts, 'Here I am.'));
  const page = await homeOf(application);
  const failures: Error[] = [];
  page.on('pageerror', (failure) => failures.push(failure));
  await say(page, 'Are you there?', 'start-command');
  await expect.poll(() => said(page), PATIENT).toEqual(['Are you there?', 'Here I am.']);

  for (let seed = 1; seed <= 10; seed++) {
    const done = await page.evaluate(actAtRandom, { seed, origin: site.origin, times: 10 });
    await expect.poll(() => disagreement(page), { ...PATIENT, message: done.join(', ') }).toBe('');
  }
  expect(failures).toEqual([]);
});

test('what is typed into a new tab before its page exists is kept, and opens in that tab', async ({
  application,
}) => {
  await using site = await startTestSite({
    '/first': '<title>First</title><a href="/linked" target="_blank">Go on</a>',
    '/linked': '<title>Linked</title><button onclick="window.close()">Done</button>',
  });
  const page = await homeOf(application);
  await say(page, `${site.origin}/first`, 'start-command');
  await selected(page, 'First');

  // All of it within one turn of the page, so that the host has answered nothing yet.
  await page.evaluate((address) => {
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 't', ctrlKey: true }));
    document.execCommand('insertText', false, address);
  }, `${site.origin}/second`);
  await page.locator('.app.is-internal-home').waitFor();
  expect(await page.locator('#browser-address:focus').inputValue()).toBe(`${site.origin}/second`);
  await page.keyboard.press('Enter');
  await selected(page, '/second');
  expect(await titles(page)).toEqual(['New tab', 'First', '/second']);

  // A page that a page opens comes to the front, and gives the screen back when it closes itself.
  await page.getByRole('tab', { name: 'First' }).click();
  await (await tabAt(application, '/first')).getByRole('link').click();
  await selected(page, 'Linked');
  await (await tabAt(application, '/linked')).getByRole('button').click({ noWaitAfter: true });
  await expect.poll(() => titles(page), PATIENT).toEqual(['New tab', 'First', '/second']);
  await selected(page, 'First');

  // What is typed and not opened waits in its tab.
  const address = page.locator('#browser-address');
  const shownAddress = () => expect.poll(() => address.inputValue(), PATIENT);
  await shownAddress().toBe(`${site.origin}/first`);
  await address.fill('two pears');
  await page.getByRole('tab', { name: '/second' }).click();
  await shownAddress().toBe(`${site.origin}/second`);
  await page.getByRole('tab', { name: 'First' }).click();
  await shownAddress().toBe('two pears');
  await address.press('Escape');
  expect(await address.inputValue()).toBe(`${site.origin}/first`);

  // What an agent closes is closed like any other tab, and can be had back.
  await (await tabAt(application, '/second')).close();
  await expect.poll(() => titles(page), PATIENT).toEqual(['New tab', 'First']);
  await page.keyboard.press('Control+Shift+T');
  await selected(page, '/second');
});

test('a page that fails or crashes shows its card, and comes back when it works again', async ({
  application,
}) => {
  let isUp = false;
  await using site = await startTestSite({
    '/dead': (request) => void request.socket.destroy(),
    '/flaky': (request, response) => {
      if (!isUp) return void request.socket.destroy();
      response.setHeader('content-type', 'text/html');
      response.end('<title>Back again</title>');
    },
  });
  const page = await homeOf(application);
  const card = page.locator('#browser-fallback');
  await say(page, `${site.origin}/flaky`, 'start-command');
  await card.getByText('This page could not open inside Orvanta').waitFor();

  // The card belongs to its tab.
  await page.getByRole('tab').first().click();
  await card.waitFor({ state: 'hidden' });
  await page.getByRole('tab').last().click();
  isUp = true;
  await card.getByRole('button', { name: 'Try again' }).click();
  await selected(page, 'Back again');
  await card.waitFor({ state: 'hidden' });
  expect(await titles(page)).toHaveLength(2);

  // An address that no tab can open leaves it the page that it has.
  for (const goBack of [
    () => page.keyboard.press('Escape'),
    () => page.getByRole('button', { name: 'Back', exact: true }).click(),
  ]) {
    await page.getByRole('combobox', { name: 'Address' }).fill('ftp://nas/photos');
    await page.getByRole('combobox', { name: 'Address' }).press('Enter');
    await card.getByText('That address cannot be opened in a tab.').waitFor();
    await goBack();
    await card.waitFor({ state: 'hidden' });
    await selected(page, 'Back again');
  }
  await page.getByRole('combobox', { name: 'Address' }).fill(`${site.origin}/dead`);
  await page.getByRole('combobox', { name: 'Address' }).press('Enter');
  await card.getByText('This page could not open inside Orvanta').waitFor();
  await page.getByRole('button', { name: 'Back', exact: true }).click();
  await selected(page, 'Back again');
  await expect
    .poll(() => page.evaluate(async () => (await window.orvanBrowser?.getWindowState?.())?.shellFocused))
    .toBe(false);

  const tab = await tabAt(application, '/flaky');
  void (await tab.context().newCDPSession(tab)).send('Page.crash').catch(() => null);
  await card.getByText('This page stopped working').waitFor();
  await card.getByRole('button', { name: 'Reload' }).click();
  await card.waitFor({ state: 'hidden' });
  await expect.poll(() => disagreement(page), PATIENT).toBe('');
});

async function homeOf(application: TestApplication): Promise<Page> {
  const page = await (await application.firstWindow()).page();
  await page.locator('#start-command:focus').waitFor();
  return page;
}

async function tabAt(application: TestApplication, path: string): Promise<Page> {
  const browser = await application.browser();
  const find = () =>
    browser
      .contexts()
      .flatMap((one) => one.pages())
      .find((tab) => tab.url().endsWith(path));
  await expect.poll(find, PATIENT).toBeDefined();
  return find() as Page;
}

function titles(page: Page): Promise<(string | null)[]> {
  return page.getByRole('tab').evaluateAll((tabs) => tabs.map((tab) => tab.getAttribute('aria-label')));
}

async function selected(page: Page, name: string): Promise<void> {
  await page.getByRole('tab', { name, selected: true }).waitFor();
  await expect.poll(() => disagreement(page), PATIENT).toBe('');
}

/** What the strip, the address box and the host don't agree on; the empty text when they name one tab. */
async function disagreement(page: Page): Promise<string> {
  const seen = await page.evaluate(async () => ({
    surface: await window.orvanBrowser?.getSurfacePresentation?.(),
    pages: (await window.orvanBrowser?.listPages?.())?.pages ?? [],
    marked: [...document.querySelectorAll<HTMLElement>('#browser-tabs-list [aria-selected="true"]')].map(
      (tab) => tab.dataset.openBrowserPage,
    ),
    address: document.querySelector<HTMLInputElement>('#browser-address')?.value,
    isMoving:
      document.querySelector('.is-browser-opening, .is-closing, .is-task-exiting, .is-task-restoring') !==
      null,
    canvas: ['.start-screen', '.task-chat'].filter((one) => document.querySelector(one)?.checkVisibility()),
  }));
  const { surface, pages, marked, address, isMoving, canvas } = seen;
  const { url, taskOwnerId } =
    pages.find(({ id }) => id === (surface?.nativePageId || surface?.committedTabId)) ?? {};
  const tabId = taskOwnerId ? `orvanta://tasks/${taskOwnerId}` : (surface?.committedTabId ?? '');
  const isTask = tabId.startsWith('orvanta://tasks/');
  let wanted = { address: url, canvas: [] as string[], hasPage: true };
  if (tabId === HOME) wanted = { address: 'orvanta://home', canvas: ['.start-screen'], hasPage: false };
  else if (url === 'about:blank' && !isTask)
    wanted = { address: '', canvas: ['.start-screen'], hasPage: false };
  else if (isTask) wanted = { address: url ?? tabId, canvas: ['.task-chat'], hasPage: url !== undefined };

  const agrees =
    !isMoving &&
    !surface?.pending &&
    marked.join() === tabId &&
    address === wanted.address &&
    canvas.join() === wanted.canvas.join() &&
    surface?.visible === wanted.hasPage;
  const { native: _, ...state } = surface ?? {};
  return agrees
    ? ''
    : JSON.stringify({ ...seen, pages: pages.map(({ id, url }) => [id, url]), surface: state });
}

/** Runs in the page: presses what a hasty person would, without waiting for anything. Gives what it did. */
async function actAtRandom({ seed, origin, times }: { seed: number; origin: string; times: number }) {
  let state = seed * 7919;
  const below = (limit: number) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  };
  const press = (selector: string) => {
    const buttons = document.querySelectorAll<HTMLElement>(`#browser-tabs-list ${selector}`);
    const button = buttons[below(buttons.length || 1)];
    button?.click();
    return button?.closest<HTMLElement>('[data-browser-page-id]')?.dataset.browserPageId;
  };
  const newTab = () => window.dispatchEvent(new KeyboardEvent('keydown', { key: 't', ctrlKey: true }));
  const typeAddress = () => {
    const box = document.querySelector('#browser-address') as HTMLInputElement;
    box.focus();
    box.value = `${origin}/${seed}-${below(1000)}`;
    box.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  };
  const actions = {
    switch: () => press('[role="tab"]'),
    switchAgain: () => press('[role="tab"]'),
    close: () => press('.browser-tab-close'),
    newTab,
    typeAddress,
    openAddress: () => newTab() && typeAddress(),
  };

  const done: string[] = [];
  for (let time = 0; time < times; time++) {
    const [name, act] = Object.entries(actions)[below(6)] ?? [];
    done.push(`${name} ${act?.() ?? ''}`);
    await new Promise((resolve) => setTimeout(resolve, [0, 3, 20, 80][below(4)]));
  }
  return done;
}
