import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import type { LoadPhase } from '#shared/tabs/pages.ts';
import { type PagesInBrowser, startPagesInBrowser } from '../../../testing/pages-in-browser.ts';
import { readyHost } from '../../../testing/ready-host.ts';

const SITE = 'https://a.example/';
/** Its page and another one belong to another Space than the window's, which has one of its own. */
const ELSEWHERE = 'https://elsewhere.example/';
/** Its page has a neighbour. */
const BESIDE = 'https://beside.example/';

let pages: PagesInBrowser;
beforeAll(async () => {
  pages = await startPagesInBrowser();
});
afterAll(() => pages.close());

/** A host with one page, which tells what the test says and notes what it is asked. */
function host(): void {
  const listeners: Record<string, ((payload: unknown) => void)[]> = {};
  const asked: Record<string, unknown[]> = { open: [], navigate: [] };
  const on = (name: string) => (listener: (payload: unknown) => void) => {
    listeners[name] = [...(listeners[name] ?? []), listener];
    return () => {};
  };
  const loadState = { navigation: 1, phase: 'ready', recoveryRequired: false };
  let shown = {
    id: 'one',
    url: '',
    title: 'One',
    loading: false,
    incognito: false,
    faviconUrl: '',
    loadState,
  };
  const place = { spaceId: null, launchContextSpaceId: null };
  const other = { ...shown, ...place, id: 'two', url: 'https://b.example/', title: 'Two' };
  const list = () => {
    if (!shown.url) return [];
    if (shown.url.includes('beside')) return [{ ...shown, ...place }, other];
    if (!shown.url.includes('elsewhere')) return [{ ...shown, ...place }];
    const own = { ...shown, ...place, spaceId: 'elsewhere' };
    return [own, { ...own, id: 'three', title: 'Three' }, other];
  };
  const orvanBrowser = {
    onState: on('state'),
    onWindowState: on('windowState'),
    onSelectionAction: on('selectionAction'),
    onTabCommand: on('tabCommand'),
    onReopenTab: on('reopenTab'),
    listPages: async () => ({ ok: true, pages: list() }),
    closePage: async () => ({ ok: false, pages: list() }),
    navigate: async (request: unknown) => void asked.navigate?.push(request),
    async open(request: { url: string }) {
      asked.open?.push(request);
      if (request.url.startsWith('file:')) throw new Error('Only pages can be opened.');
      shown = { ...shown, url: request.url };
      return shown;
    },
  };
  const push = (name: string, change: object) => {
    for (const listener of listeners[name] ?? []) listener({ ...shown, ...change });
  };
  Object.assign(window, { orvanBrowser, asked, push });
}

async function openSite(typed = SITE): Promise<Page> {
  const page = await pages.open({ before: `${readyHost()};(${host})()` });
  await page.locator('#start-command:focus').fill(typed);
  await page.keyboard.press('Enter');
  await page.getByRole('tab', { name: 'One', selected: true }).waitFor();
  return page;
}

const push = (page: Page, name: string, change: object) =>
  page.evaluate((given) => Reflect.get(window, 'push')(...given), [name, change]);
const asked = (page: Page, method: string) =>
  page.evaluate((name) => Reflect.get(window, 'asked')[name], method) as Promise<object[]>;
const inPhase = (phase: LoadPhase, rendererReason?: string) => ({
  loadState: { navigation: 7, phase, recoveryRequired: true, rendererReason },
});

test('whoever was writing in Ask goes on there when its tab is shown again', async () => {
  const page = await openSite(BESIDE);
  const field = page.locator('#browser-assistant-command');
  await page.locator('#browser-ask-orvan').click();
  await field.click();
  await page.keyboard.type('Half a ');
  await page.getByRole('tab', { name: 'Two' }).click();
  await page.getByRole('tab', { name: 'Two', selected: true }).waitFor();
  await page.getByRole('tab', { name: 'One' }).click();
  await page.locator('#browser-assistant-command:focus').waitFor();

  // Beside the field, and within its frame.
  await page.getByRole('tab', { name: 'One' }).focus();
  await page.locator('#browser-assistant-form').click({ position: { x: 4, y: 4 } });
  await page.keyboard.type('question');
  expect(await field.inputValue()).toBe('Half a question');

  // Not away from an address that they have begun to type while the tab was on its way.
  await page.getByRole('tab', { name: 'Two' }).click();
  await page.getByRole('tab', { name: 'Two', selected: true }).waitFor();
  const isAsked = page.evaluate(
    () =>
      new Promise<void>((resolve) => {
        const focusShell = () =>
          new Promise((answer) => resolve(Object.assign(window, { answer }) && undefined));
        Object.assign(window.orvanBrowser!, { focusShell });
      }),
  );
  await page.getByRole('tab', { name: 'One' }).click();
  await isAsked;
  await page.locator('#browser-address').focus();
  await page.evaluate(() => Reflect.get(window, 'answer')({ ok: true }));
  expect(await page.locator('#browser-address:focus').count()).toBe(1);
});

test('what is typed right after a press on Ask is in its field, and presses nothing', async () => {
  const page = await openSite();
  const pressing = await page.locator('#browser-ask-orvan').evaluate((button: HTMLElement) => {
    button.focus();
    button.click();
    return [...' Is it open?'].filter((key) =>
      document.activeElement?.dispatchEvent(
        new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }),
      ),
    );
  });
  expect(pressing).toEqual([]);
  await page.locator('#browser-assistant-command:focus').waitFor();
  expect(await page.locator('#browser-assistant-command').inputValue()).toBe('Is it open?');
});

test.each([
  ['in it', false, 'Half a '],
  ['in Ask', true, 'Half a question'],
])('when a page dies, whoever was writing %s writes nowhere else', async (_, isInAsk, written) => {
  const page = await openSite();
  const field = page.locator('#browser-assistant-command');
  await page.locator('#browser-ask-orvan').click();
  await field.click();
  await page.keyboard.type('Half a ');
  await push(page, 'windowState', { focused: true, shellFocused: false });
  if (isInAsk) await field.click();
  await push(page, 'state', inPhase('renderer-exited'));
  await page.getByText('This page stopped working').waitFor();
  await page.keyboard.type('question');
  expect(await field.inputValue()).toBe(written);
});

test('whoever has moved a tab goes on typing where they were', async () => {
  const page = await openSite(BESIDE);
  const field = page.locator('#browser-assistant-command');
  await page.locator('#browser-ask-orvan').click();
  await field.click();
  await page.keyboard.type('Half a ');
  await page.getByRole('tab', { name: 'Two' }).dragTo(page.getByRole('tab', { name: 'New tab' }));
  await page.keyboard.type('question');
  expect(await field.inputValue()).toBe('Half a question');
});

test('a tab stands where it was dropped, though the engine last told of a place on the way there', async () => {
  const page = await openSite(BESIDE);
  await page.getByRole('tab', { name: 'Two' }).evaluate((tab) => {
    const dataTransfer = new DataTransfer();
    const { x, y } = tab.getBoundingClientRect();
    const { x: start = 0 } = document.querySelector('#browser-tabs-list')?.getBoundingClientRect() ?? {};
    const fire = (type: string, clientX: number) =>
      tab.dispatchEvent(new DragEvent(type, { bubbles: true, dataTransfer, clientX, clientY: y + 5 }));
    fire('dragstart', x + 5);
    fire('dragover', x);
    fire('drop', start);
  });
  const first = page.getByRole('tab').first();
  await expect.poll(() => first.textContent()).toContain('Two');
});

test('a press on a tab counts also when the hand slips', async () => {
  const page = await openSite(BESIDE);
  const tab = page.getByRole('tab', { name: 'Two' });
  // The tabs may still glide to their places, and what a busy machine holds for half a second is a drag.
  await vi.waitFor(async () => {
    const { x, y } = (await tab.boundingBox())!;
    await page.mouse.move(x + 30, y + 10);
    await page.mouse.down();
    await page.mouse.move(x + 36, y + 11, { steps: 3 });
    await page.mouse.up();
    await page.getByRole('tab', { name: 'Two', selected: true }).waitFor({ timeout: 1_000 });
  }, 30_000);
});

test('a page that comes back is told by its title', async () => {
  const page = await openSite(BESIDE);
  await page.evaluate(() => {
    const line = document.querySelector('#page-read-out')!;
    const told: string[] = [];
    new MutationObserver(() => told.push(line.textContent)).observe(line, { childList: true });
    Object.assign(window, { told });
  });
  for (const name of ['Two', 'One', 'Two']) {
    await page.getByRole('tab', { name }).click();
    await page.getByRole('tab', { name, selected: true }).waitFor();
  }
  const told = () => page.evaluate('told.filter(Boolean)');
  await expect.poll(told).toEqual(['Two', 'One', 'Two']);
});

test('the tab of a file that could not open has the name of that file', async () => {
  const page = await openSite();
  await page.locator('#browser-address').fill('/home/me/My notes.txt');
  await page.keyboard.press('Enter');
  await page.getByRole('tab', { name: 'My notes.txt', selected: true }).waitFor();
});

test('each failure has its own card, which goes when the page works again', async () => {
  const page = await openSite();
  const card = page.locator('#browser-fallback');
  const couldNot = 'This page could not open inside Orvanta';
  const interrupted = 'Your connection was interrupted';
  const cases: [state: object, title: string, detail: string, buttons: string[]][] = [
    [{ error: 'ERR_INTERNET_DISCONNECTED' }, 'No internet connection', 'Check your Wi-Fi', ['Try again']],
    [{ error: 'ERR_NETWORK_CHANGED' }, interrupted, 'connection changed', ['Try again']],
    [{ error: 'ERR_CONNECTION_REFUSED' }, couldNot, 'refused the connection', ['Try again']],
    [{ error: 'ERR_NAME_NOT_RESOLVED' }, couldNot, 'could not be found', ['Try again']],
    [{ error: 'ERR_CACHE_MISS' }, couldNot, 'answer to a form', ['Try again', 'Open in default browser']],
    [{ error: 'ERR_CERT_DATE_INVALID' }, couldNot, 'certificate', ['Try again', 'Open in default browser']],
    [inPhase('renderer-exited', 'oom'), 'This page needs more memory', 'Close other tabs', ['Reload']],
    [inPhase('renderer-exited'), 'This page stopped working', 'Reload to continue', ['Reload']],
    [inPhase('network-retrying'), 'Reconnecting…', 'automatically', ['Retry']],
    [inPhase('network-waiting'), 'Waiting for your connection', 'will retry', ['Retry']],
    [{ ...inPhase('network-failed'), error: 'ERR_NETWORK_CHANGED' }, interrupted, 'then retry', ['Retry']],
    [inPhase('network-review'), interrupted, 'was not retried', ['Reload page']],
    [inPhase('unresponsive'), 'This page is not responding', 'keep waiting', ['Keep waiting', 'Reload']],
    [inPhase('waiting'), 'This page is taking longer than expected', 'reload', ['Keep waiting', 'Reload']],
  ];
  for (const [state, title, detail, buttons] of cases) {
    await push(page, 'state', state);
    expect(await card.getByRole('status').innerText()).toBe(title);
    expect(await card.locator('p').innerText()).toContain(detail);
    expect(await card.getByRole('button').allInnerTexts()).toEqual(buttons);
    await push(page, 'state', {});
    await card.waitFor({ state: 'hidden' });
  }

  await push(page, 'state', { id: 'other', ...inPhase('waiting') });
  expect(await card.isVisible()).toBe(false);
  await push(page, 'state', inPhase('waiting'));
  await card.getByRole('button', { name: 'Keep waiting' }).click();
  await push(page, 'state', { error: 'ERR_CONNECTION_REFUSED' });
  await card.getByRole('button', { name: 'Try again' }).click();
  expect(await asked(page, 'navigate')).toEqual([
    { id: 'one', navigation: 7, action: 'keep-waiting' },
    { id: 'one', action: 'reload' },
  ]);
});

test('what is told of an address that no tab opens stays while the page behind it goes on', async () => {
  const page = await openSite();
  await page.evaluate(() => {
    const open = () => Promise.reject(new Error('That address cannot be opened in a tab.'));
    Object.assign(window.orvanBrowser!, { open });
  });
  const box = page.locator('#browser-address');
  await box.fill('ftp://nas/photos');
  await page.keyboard.press('Enter');
  const card = page.locator('#browser-fallback');
  await card.getByText('That address cannot be opened in a tab.').waitFor();
  await push(page, 'state', { url: `${SITE}@1` });
  expect([await card.isVisible(), await box.inputValue()]).toEqual([true, 'ftp://nas/photos']);
  const loadState = { navigation: 2, phase: 'ready', recoveryRequired: false };
  await push(page, 'state', { url: `${SITE}next`, loadState });
  await card.waitFor({ state: 'hidden' });
});

test('news of a page leaves alone what is being typed into the address box', async () => {
  const page = await openSite();
  const box = page.locator('#browser-address');
  await box.fill('half a wor');
  await push(page, 'state', { url: `${SITE}redirected` });
  expect(await box.inputValue()).toBe('half a wor');
  await box.blur();
  await push(page, 'state', { url: `${SITE}stra%C3%9Fe` });
  expect(await box.inputValue()).toBe(`${SITE}straße`);
});

test('what is half typed into the address box stays with its tab', async () => {
  const page = await openSite(BESIDE);
  const box = page.locator('#browser-address');
  await box.fill('half a wor');
  const goTo = async (name: string) => {
    await page.getByRole('tab', { name }).click();
    await page.getByRole('tab', { name, selected: true }).waitFor();
    return expect.poll(() => box.inputValue());
  };
  await (await goTo('Two')).not.toContain('half');
  await (await goTo('One')).toBe('half a wor');
});

test('an address that is typed before its new tab is there stays, wherever the keyboard is by then', async () => {
  const page = await openSite();
  await page.evaluate(async () => {
    const host = window.orvanBrowser;
    const pages = (await host?.listPages?.())?.pages ?? [];
    const blank = { ...pages[0], id: 'blank', url: 'about:blank', title: '' };
    const { promise, resolve } = Promise.withResolvers<object>();
    const listPages = async () => ({ ok: true, pages: [...pages, blank] });
    Object.assign(host ?? {}, { create: () => promise, listPages });
    Object.assign(window, { finishTab: () => resolve(blank) });
  });
  await page.click('#browser-tab-new');
  await page.locator('#browser-address:focus').fill(SITE);
  await page.locator('#browser-address').blur();
  await page.evaluate('finishTab()');
  await page.locator('#browser-tab-new:enabled').waitFor();
  expect(await page.inputValue('#browser-address')).toBe(SITE);
});

/** New tabs are there once the test says so. */
async function slowTabs(isAtOnce: boolean | undefined): Promise<void> {
  const host = window.orvanBrowser;
  const pages = [...((await host?.listPages?.())?.pages ?? [])];
  const { promise: isReady, resolve: finishTabs } = Promise.withResolvers<void>();
  let made = 0;
  const create = async () => {
    const blank = { ...pages[0], id: `blank ${made++}`, url: 'about:blank', title: '' };
    await isReady;
    pages.push(blank as never);
    return blank;
  };
  const beginSurfacePresentation = async () => {
    if (isAtOnce) await isReady;
    return { token: '' };
  };
  const listPages = async () => ({ ok: true, pages: [...pages] });
  Object.assign(host ?? {}, { create, beginSurfacePresentation, listPages });
  Object.assign(window, { finishTabs });
}

/** Nothing takes the screen before the test says so. */
function slowScreen(): void {
  const { promise: isAnswered, resolve: answer } = Promise.withResolvers<void>();
  const beginSurfacePresentation = () => isAnswered.then(() => ({ token: '' }));
  Object.assign(window.orvanBrowser!, { beginSurfacePresentation });
  Object.assign(window, { answer });
}

test.each([
  { to: 'another tab', next: '[role="tab"]:has-text("One")' },
  { to: 'another tab at once', next: '[role="tab"]:has-text("One")', isAtOnce: true },
  { to: 'the next new tab', next: '' },
  { to: 'the next tab, and back, by keys', next: '', isByKeys: true },
])('what is half typed for a new tab waits there for whoever has gone on to $to', async (given) => {
  const page = await openSite();
  await page.evaluate(slowTabs, given.isAtOnce);
  const box = page.locator('#browser-address');
  await page.keyboard.press('Control+t');
  await box.and(page.locator(':focus')).fill('half a wor');
  if (given.next) await page.click(given.next);
  else if (given.isByKeys) await push(page, 'tabCommand', { action: 'cycle', offset: 1 });
  else await page.keyboard.press('Control+t');
  await page.evaluate('finishTabs()');
  if (given.isByKeys) {
    await expect.poll(() => box.inputValue()).not.toBe('half a wor');
    await push(page, 'tabCommand', { action: 'cycle', offset: -1 });
  } else await page.locator('[data-browser-page-id="blank 0"] [role="tab"]').click();
  await expect.poll(() => box.inputValue()).toBe('half a wor');
});

test('an address that is opened before its new tab is there comes into that one, also when the next is opened at once', async () => {
  const page = await openSite();
  await page.evaluate(slowTabs, false);
  await page.keyboard.press('Control+t');
  await page.locator('#browser-address:focus').fill(`${SITE}next`);
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+t');
  await page.evaluate('finishTabs()');
  await expect
    .poll(() => asked(page, 'open'))
    .toContainEqual(expect.objectContaining({ id: 'blank 0', url: `${SITE}next`, activate: false }));
});

test('the next new tab keeps the screen and what is typed there when the address before it has opened', async () => {
  const page = await openSite();
  await page.evaluate(slowTabs, false);
  await page.evaluate(slowScreen);
  const url = `${SITE}next`;
  await page.locator('#browser-address').fill(url);
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+t');
  await page.locator('#browser-address:focus').fill('half a wor');
  await page.evaluate('answer()');
  await expect
    .poll(() => asked(page, 'open'))
    .toContainEqual(expect.objectContaining({ id: 'one', url, activate: false }));
  await page.evaluate('finishTabs()');
  await page.locator('[data-browser-page-id="blank 0"] [role="tab"][aria-selected="true"]').waitFor();
  expect(await page.inputValue('#browser-address')).toBe('half a wor');
});

test('whoever comes back to a new tab before its address has opened there sees the page once it has', async () => {
  const page = await openSite();
  await page.evaluate(slowTabs, false);
  await page.evaluate(() => {
    const host = window.orvanBrowser;
    const { promise: isLoaded, resolve: load } = Promise.withResolvers<void>();
    const open = async ({ id, url }: { id?: string; url?: string }) => {
      await isLoaded;
      const opened = (await host?.listPages?.())?.pages.find((one) => one.id === id);
      return Object.assign(opened ?? {}, { url });
    };
    Object.assign(host ?? {}, { open });
    Object.assign(window, { load });
  });
  await page.keyboard.press('Control+t');
  await page.locator('#browser-address:focus').fill(`${SITE}next`);
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+t');
  await page.evaluate('finishTabs()');
  const tab = page.locator('[data-browser-page-id="blank 0"] [role="tab"]');
  await tab.click();
  await tab.and(page.locator('[aria-selected="true"]')).waitFor();
  await page.evaluate('load()');
  await expect.poll(() => page.inputValue('#browser-address')).toBe(`${SITE}next`);
  expect(await page.locator('.start-screen').isVisible()).toBe(false);
});

test('an address that was opened before its new tab is there does not stand in the blank tab that was chosen since', async () => {
  const page = await openSite();
  await page.evaluate(async () => {
    const host = window.orvanBrowser;
    const pages = (await host?.listPages?.())?.pages ?? [];
    const blank = { ...pages[0], id: 'blank', url: 'about:blank', title: '' };
    const { promise, resolve } = Promise.withResolvers<object>();
    const listPages = async () => ({ ok: true, pages: [...pages, blank] });
    Object.assign(host ?? {}, { create: () => new Promise(() => {}), focusShell: () => promise, listPages });
    Object.assign(window, { giveKeyboard: () => resolve({ ok: true }) });
  });
  await push(page, 'state', { url: SITE });
  const other = page.locator('[data-browser-page-id="blank"] [role="tab"]');
  await other.waitFor();
  await page.keyboard.press('Control+t');
  const box = page.locator('#browser-address');
  await box.fill(`${SITE}next`);
  await page.keyboard.press('Enter');
  // The host's answer to the new tab comes late, and must not lead back into the box.
  await page.evaluate('giveKeyboard()');
  expect(await page.locator('#browser-address:focus').count()).toBe(0);
  await other.click();
  await page.locator('#browser-address:focus').waitFor();
  expect(await box.inputValue()).toBe('');
});

test("whoever presses into Home's field before another new tab is there goes on writing in it, also after a look at another tab", async () => {
  const page = await openSite();
  await page.evaluate(async () => {
    const host = window.orvanBrowser;
    const pages = (await host?.listPages?.())?.pages ?? [];
    const blanks = ['blank 0', 'blank 1'].map((id) => ({ ...pages[0], id, url: 'about:blank', title: '' }));
    Object.assign(host ?? {}, { listPages: async () => ({ ok: true, pages: [...pages, ...blanks] }) });
  });
  await push(page, 'state', { url: SITE });
  await page.locator('[data-browser-page-id="blank 0"] [role="tab"]').click();
  await page.locator('#browser-address:focus').waitFor();

  await page.evaluate(slowScreen);
  await page.locator('[data-browser-page-id="blank 1"] [role="tab"]').click();
  const field = page.locator('#start-command');
  await field.click();
  await page.keyboard.type('Plan ');
  await page.evaluate(() => Reflect.get(window, 'answer')());
  await page.locator('body:not([data-choosing-tab])').waitFor();
  await page.keyboard.type('a trip');
  expect([await field.inputValue(), await page.inputValue('#browser-address')]).toEqual(['Plan a trip', '']);

  await page.locator('[data-browser-page-id="blank 0"] [role="tab"]').click();
  await page.locator('#browser-address:focus').waitFor();
  await page.locator('[data-browser-page-id="blank 1"] [role="tab"]').click();
  await field.and(page.locator(':focus')).waitFor();

  // Also when it was written on in the other one.
  await page.locator('[data-browser-page-id="blank 0"] [role="tab"]').click();
  await page.locator('#browser-address:focus').waitFor();
  await field.click();
  await page.keyboard.type(' to Rome');
  await page.locator('[data-browser-page-id="blank 1"] [role="tab"]').click();
  await page.locator('[data-browser-page-id="blank 1"] [aria-selected="true"]').waitFor();
  await page.locator('body:not([data-choosing-tab])').waitFor();
  await page.keyboard.type(' by train');
  expect(await field.inputValue()).toBe('Plan a trip to Rome by train');
});

test('whoever presses into Ask before another tab is there keeps the keyboard from its page', async () => {
  const page = await openSite(BESIDE);
  await page.locator('#browser-ask-orvan').click();
  await page.evaluate(slowScreen);
  await page.evaluate(() => {
    const show = async (request: object) => void Object.assign(window, { request });
    Object.assign(window.orvanBrowser!, { show });
  });
  await page.getByRole('tab', { name: 'Two' }).click();
  await page.locator('#browser-assistant-command').click();
  await page.evaluate(() => Reflect.get(window, 'answer')());
  await page.getByRole('tab', { name: 'Two', selected: true }).waitFor();
  expect(await page.evaluate(() => Reflect.get(window, 'request'))).toMatchObject({
    id: 'two',
    focus: false,
  });
});

test('whoever closes another tab with the middle button goes on writing in Ask', async () => {
  const page = await openSite(BESIDE);
  const field = page.locator('#browser-assistant-command');
  await page.locator('#browser-ask-orvan').click();
  await field.click();
  await page.keyboard.type('Half a ');
  await page.getByRole('tab', { name: 'Two' }).click({ button: 'middle' });
  await page.keyboard.type('question');
  expect(await field.inputValue()).toBe('Half a question');
});

test('an address that is opened right before the person goes on to another tab comes into its own', async () => {
  const page = await openSite(BESIDE);
  await page.evaluate(slowScreen);
  const url = 'https://typed.example/';
  await page.locator('#browser-address').fill(url);
  await page.keyboard.press('Enter');
  await page.getByRole('tab', { name: 'Two' }).click();
  await page.evaluate(() => Reflect.get(window, 'answer')());
  await expect
    .poll(() => asked(page, 'open'))
    .toContainEqual(expect.objectContaining({ id: 'one', url, activate: false }));
});

test('a known site opens in its own tab, though Enter and another tab come before the list does', async () => {
  const page = await openSite(BESIDE);
  await page.evaluate(() => {
    const { promise, resolve } = Promise.withResolvers<object>();
    Object.assign(window.orvanBrowser!, { getAddressSuggestions: () => promise });
    const known = { source: 'history', url: 'https://news.example/', title: 'News' };
    Object.assign(window, { answer: () => resolve({ suggestions: [known] }) });
  });
  await page.locator('#browser-address').fill('new');
  await page.keyboard.press('Enter');
  await page.getByRole('tab', { name: 'Two' }).click();
  await page.evaluate(() => Reflect.get(window, 'answer')());
  await expect
    .poll(() => asked(page, 'open'))
    .toContainEqual(expect.objectContaining({ id: 'one', url: 'https://news.example', activate: false }));
});

test('keys for a row are for the list of what is typed, though it comes after them', async () => {
  const page = await openSite();
  await page.evaluate(() => {
    const { promise, resolve } = Promise.withResolvers<object>();
    Object.assign(window.orvanBrowser!, { getAddressSuggestions: () => promise });
    const known = { source: 'history', url: 'https://news.example/bread', title: 'All about bread' };
    Object.assign(window, { answer: () => resolve({ suggestions: [known] }) });
  });
  await page.locator('#browser-address').fill('bread');
  for (const key of ['ArrowUp', 'Enter']) await page.keyboard.press(key);
  await page.evaluate(() => Reflect.get(window, 'answer')());
  await expect
    .poll(() => asked(page, 'open'))
    .toMatchObject([{ url: SITE }, { url: 'https://news.example/bread' }]);
});

test('a press on a row counts while the next list is on its way: a place is opened, and a search has the whole text', async () => {
  const page = await openSite();
  await page.evaluate(() => {
    const { promise, resolve } = Promise.withResolvers<void>();
    const suggestions = [{ source: 'history', url: 'https://news.example/bread', title: 'All about bread' }];
    const getAddressSuggestions = async (text: string) => {
      if (text === 'bread') await promise;
      return { suggestions };
    };
    Object.assign(window.orvanBrowser!, { getAddressSuggestions });
    Object.assign(window, { answer: resolve });
  });
  const box = page.locator('#browser-address');
  const rows = page.getByRole('listbox', { name: 'Address suggestions' });
  for (const row of ['All about bread', 'Search Google']) {
    await box.fill('brea');
    await rows.getByText('“brea”').first().waitFor();
    await box.press('d');
    await rows.getByText(row).click();
  }
  await page.evaluate(() => Reflect.get(window, 'answer')());
  await expect
    .poll(() => asked(page, 'open'))
    .toMatchObject([
      { url: SITE },
      { url: 'https://news.example/bread' },
      { url: expect.stringMatching(/q=bread$/) },
    ]);
});

test('an address that is typed on Home comes in a tab of its own, though a new tab is opened before it is known', async () => {
  const page = await pages.open({ before: `${readyHost()};(${host})()` });
  await page.evaluate(() => {
    const { promise, resolve } = Promise.withResolvers<object>();
    const created: object[] = [];
    const create = async (request: object) => {
      created.push(request);
      // The new tab is on its way as long as nobody knows the address.
      if (created.length === 1) await new Promise(() => {});
      return { id: `tab-${created.length}`, title: '', loading: false, incognito: false, ...request };
    };
    Object.assign(window.orvanBrowser!, { getAddressSuggestions: () => promise, create });
    const known = { source: 'history', url: 'https://news.example/', title: 'News' };
    Object.assign(window, { created, answer: () => resolve({ suggestions: [known] }) });
  });
  await page.locator('#start-command:focus').waitFor();
  await page.locator('#browser-address').fill('new');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+t');
  await page.evaluate(() => Reflect.get(window, 'answer')());
  await expect
    .poll(() => page.evaluate('created'))
    .toContainEqual(expect.objectContaining({ url: 'https://news.example', activate: false }));
});

test('an address is opened without its password, and never taken for a tab on the same site', async () => {
  const page = await openSite();
  await page.locator('#browser-address').fill('https://ann:secret@a.example/inside');
  await page.keyboard.press('Enter');
  await push(page, 'selectionAction', { action: 'search', selectionText: ' some words ' });
  await expect.poll(() => asked(page, 'open')).toHaveLength(3);
  expect((await asked(page, 'open')).slice(1)).toMatchObject([
    { id: 'one', url: `${SITE}inside` },
    { url: expect.stringContaining('q=some%20words'), reuseExactUrl: true },
  ]);
});

test('a switch right after an open leaves no mark of it, and a tab that the host keeps stays', async () => {
  const page = await openSite();
  await page.locator('#browser-address').fill(`${SITE}next`);
  await page.keyboard.press('Enter');
  await page.getByRole('tab', { name: 'New tab' }).click();
  await page.locator('.app.is-internal-home:not(.is-browser-opening)').waitFor();

  const message = page.locator('#start-command');
  await message.click();
  await page.getByRole('tab', { name: 'One' }).hover();
  await page.locator('[data-browser-page-id="one"] .browser-tab-close').click();
  await page.locator('[data-browser-page-id="one"]:not(.is-closing)').waitFor();
  await page.keyboard.type('and on');
  expect(await message.inputValue()).toBe('and on');
});

test('a page of another Space is in the strip only as long as it is on screen', async () => {
  const page = await openSite(ELSEWHERE);
  await page.getByRole('tab', { name: 'Two' }).click();
  await page.getByRole('tab', { name: 'One' }).waitFor({ state: 'detached' });
});

test('several tabs of another Space close together', async () => {
  const page = await openSite(ELSEWHERE);
  await page.getByRole('tab', { name: 'Two' }).click();
  await page.getByRole('tab', { name: 'One' }).waitFor({ state: 'detached' });
  await page.evaluate(async () => {
    const host = window.orvanBrowser ?? {};
    let listed = (await host.listPages?.())?.pages ?? [];
    Object.assign(host, {
      listPages: async () => ({ ok: true, pages: listed }),
      async closePage(id: string) {
        listed = listed.filter((one) => one.id !== id);
        return { ok: true, pages: listed };
      },
    });
  });
  await page.getByRole('button', { name: 'Search tabs' }).click();
  const list = page.getByRole('dialog', { name: 'Tabs' });
  await list.getByLabel('Search tabs').fill('elsewhere');
  await list.getByLabel('Select all tabs').press('Space');
  await list.getByRole('button', { name: 'Close 2 tabs' }).click();
  const left = () => page.evaluate(async () => (await window.orvanBrowser?.listPages?.())?.pages.length);
  await expect.poll(left).toBe(1);
});

test.each([
  { keys: 'Control+t', slow: 'beginSurfacePresentation', site: SITE, thenOn: 'One' },
  { keys: 'Control+t', slow: 'create', site: ELSEWHERE, thenOn: 'Two' },
  { keys: 'Alt+Enter', slow: 'open', site: SITE, thenOn: 'One' },
])('Ctrl+W right after $keys closes the tab that comes, and not $thenOn ($slow is slow)', async (given) => {
  const page = await openSite(given.site);
  await page.evaluate(async (slow) => {
    const host = window.orvanBrowser ?? {};
    let listed = (await host.listPages?.())?.pages ?? [];
    const blank = { ...listed[0], id: 'blank', url: 'about:blank', title: '', spaceId: null };
    const { promise, resolve } = Promise.withResolvers<void>();
    const closed: string[] = [];
    async function create() {
      listed = [...listed, blank as (typeof listed)[number]];
      return blank;
    }
    const answers = {
      listPages: async () => ({ ok: true, pages: listed }),
      beginSurfacePresentation: async () => ({ token: '' }),
      create,
      open: create,
      async closePage(id: string) {
        closed.push(id);
        listed = listed.filter((one) => one.id !== id);
        return { ok: true, pages: listed };
      },
    };
    const answer = answers[slow as 'create'];
    const late = () => {
      Object.assign(window, { isAsked: true });
      return promise.then(answer);
    };
    Object.assign(host, answers, { [slow]: late });
    Object.assign(window, { goOn: resolve, closedPages: closed });
  }, given.slow);
  if (given.keys === 'Alt+Enter') await page.locator('#browser-address').fill('https://typed.example/');
  await page.keyboard.press(given.keys);
  await page.waitForFunction('window.isAsked');
  await push(page, 'tabCommand', { action: 'close' });
  const last = page.getByRole('tab', { name: given.thenOn, selected: true });
  if (given.thenOn === 'Two') {
    await page.getByRole('tab', { name: 'Two' }).click();
    await last.waitFor();
  }
  await page.evaluate('goOn()');
  await expect.poll(() => page.evaluate('closedPages')).toEqual(['blank']);
  await last.waitFor();
});

test('Ctrl+W pressed twice closes two tabs, also while the host still asks the first page', async () => {
  const page = await openSite(BESIDE);
  await page.evaluate(async () => {
    const host = window.orvanBrowser ?? {};
    let listed = (await host.listPages?.())?.pages ?? [];
    const { promise, resolve } = Promise.withResolvers<void>();
    const closedPages: string[] = [];
    Object.assign(host, {
      listPages: async () => ({ ok: true, pages: listed }),
      beginSurfacePresentation: async () => ({ token: '' }),
      askToLeavePages: () => promise.then(() => ({ ok: true })),
      async closePage(id: string) {
        closedPages.push(id);
        listed = listed.filter((one) => one.id !== id);
        return { ok: true, pages: listed };
      },
    });
    Object.assign(window, { goOn: resolve, closedPages });
  });
  for (const action of ['close', 'close']) await push(page, 'tabCommand', { action });
  // The host keeps what is typed for the tab that is there in the end.
  const choosing = page.locator('body[data-choosing-tab]');
  expect(await choosing.count()).toBe(1);
  await page.evaluate('goOn()');
  await expect.poll(() => page.evaluate('closedPages')).toEqual(['one', 'two']);
  await expect.poll(() => choosing.count()).toBe(0);
});

test('closed tabs that are opened again come to their places, whatever else is opened before they are there', async () => {
  const page = await openSite(BESIDE);
  /** Without Home, and without the letters in the place of icons. */
  const strip = async () => {
    const texts = await page.getByRole('tab').allTextContents();
    return texts.map((text) => text.slice(1)).filter((name) => name !== 'New tab');
  };
  await page.evaluate(async () => {
    const host = window.orvanBrowser ?? {};
    let listed = (await host.listPages?.())?.pages ?? [];
    const last = listed
      .slice(-1)
      .map((one) => ({ ...one, id: 'three', url: 'https://c.example/', title: 'Three' }));
    listed = [...listed, ...last];
    const { promise, resolve } = Promise.withResolvers<void>();
    Object.assign(host, {
      listPages: async () => ({ ok: true, pages: listed }),
      beginSurfacePresentation: async () => ({ token: '' }),
      askToLeavePages: async () => ({ ok: true }),
      async closePage(id: string) {
        listed = listed.filter((one) => one.id !== id);
        return { ok: true, pages: listed };
      },
      async create({ url = '', title = '' }) {
        await promise;
        const made = last.map((one) => ({ ...one, id: `${title} again`, url, title }));
        listed = [...listed, ...made];
        return made[0];
      },
    });
    Object.assign(window, { goOn: resolve });
  });
  await push(page, 'tabCommand', { action: 'close' });
  await expect.poll(strip).toEqual(['Two', 'Three']);
  await push(page, 'tabCommand', { action: 'close' });
  await expect.poll(strip).toEqual(['Three']);

  const reopen = (tabId: string, title: string) =>
    push(page, 'reopenTab', { url: `https://${tabId}.example/`, title, returning: { tabId } });
  await reopen('two', 'Two');
  await reopen('one', 'One');
  await page.getByRole('tab', { name: 'Three' }).click();
  await page.evaluate('goOn()');
  await expect.poll(strip).toEqual(['One', 'Two', 'Three']);
});

/** The host takes a moment to make room for a web page. */
function slowHost(): void {
  const { promise, resolve } = Promise.withResolvers<void>();
  const given: Record<string, unknown> = { created: [], makeRoom: resolve };
  const note = (name: string) => (listener: unknown) => {
    given[name] = listener;
    Object.assign(window, given);
    return () => {};
  };
  Object.assign(window.orvanBrowser ?? {}, {
    onOpenExternalUrl: note('openLink'),
    onNewTask: note('newTask'),
    async beginSurfacePresentation({ documentKind }: { documentKind: string }) {
      if (documentKind === 'web') {
        Object.assign(window, { isAsked: true });
        await promise;
      }
      return { token: '' };
    },
    async create(request: object) {
      (given.created as object[]).push(request);
      return { id: 'two', url: '', title: '' };
    },
  });
  Object.assign(window, given);
}

test('a link from another program gets its tab, also when a new task comes in its way', async () => {
  const page = await pages.open({ before: `${readyHost()};(${host})();(${slowHost})()` });
  await page.locator('#start-command:focus').waitFor();
  await page.evaluate((url) => void Reflect.get(window, 'openLink')(url), SITE);
  await page.waitForFunction('window.isAsked');
  await page.evaluate('newTask().then(makeRoom)');
  await page.waitForFunction('created.length');
  expect(await page.evaluate('created')).toMatchObject([{ url: SITE, activate: false }]);
});

test('what is typed or pasted replaces an address that the page goes on changing, and a wrapped one is whole', async () => {
  const page = await openSite();
  const box = page.getByRole('combobox', { name: 'Address' });
  await box.click();
  await push(page, 'state', { url: `${SITE}changed` });
  await expect.poll(() => box.inputValue()).toBe(`${SITE}changed`);
  // Also when a caret was set in it before.
  await box.click();
  await page.keyboard.press('Escape');
  await box.click();
  await box.evaluate((field) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/plain', 'https://b.example/long/\n  way?to=go\n');
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });
  expect(await box.inputValue()).toBe('https://b.example/long/way?to=go');
});

test('a host that is known only without a secure page is completed to the page that is there', async () => {
  const page = await openSite();
  const nas = { url: 'http://nas.example/', title: 'Nas' };
  await page.evaluate((site) => {
    const getAddressSuggestions = async () => ({ suggestions: [site] });
    Object.assign(window.orvanBrowser ?? {}, { getAddressSuggestions });
  }, nas);
  const box = page.getByRole('combobox', { name: 'Address' });
  await box.click();
  await page.keyboard.type('Na');
  // The letters stay as they were typed: they may as well begin a word.
  await expect.poll(() => box.inputValue()).toBe('Nas.example');
  await page.keyboard.press('Enter');
  await expect.poll(() => asked(page, 'open')).toMatchObject([{ url: SITE }, { url: nas.url }]);
});

test('the site on screen gets the keyboard and is loaded anew when it is typed again, and a known machine gets its path', async () => {
  const page = await openSite();
  await page.evaluate(() => {
    const getAddressSuggestions = async () => ({
      suggestions: [{ url: 'http://wiki/start', title: 'Start' }],
    });
    const focusPage = async () => {
      await new Promise(requestAnimationFrame);
      Reflect.get(window, 'asked').navigate.push({ action: 'focus' });
      return { ok: true };
    };
    Object.assign(window.orvanBrowser ?? {}, { getAddressSuggestions, focusPage });
  });
  const box = page.getByRole('combobox', { name: 'Address' });
  for (const typed of ['a.example', 'wiki/team']) {
    await box.fill(typed);
    await page.keyboard.press('Enter');
  }
  await expect.poll(() => asked(page, 'open')).toMatchObject([{ url: SITE }, { url: 'http://wiki/team' }]);
  // Else a question about a lost text would give the keyboard back to the address box.
  const reloaded = async (at: number) => (await asked(page, 'navigate')).slice(at, at + 2);
  expect(await reloaded(0)).toMatchObject([{ action: 'focus' }, { action: 'reload', isEntered: true }]);
  await page.getByRole('button', { name: 'Reload' }).click();
  await expect.poll(() => reloaded(2)).toMatchObject([{ action: 'focus' }, { action: 'reload' }]);
});

test('a word that is dropped on the address box is the whole of what is sought', async () => {
  const page = await openSite();
  const box = page.getByRole('combobox', { name: 'Address' });
  const drop = (text: string) =>
    box.evaluate((own, text) => {
      const dataTransfer = new DataTransfer();
      dataTransfer.setData('text/plain', text);
      return own.dispatchEvent(new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer }));
    }, text);
  expect(await drop('bread')).toBe(false);
  expect(await box.inputValue()).toBe('bread');
  // Whoever writes there chooses the place.
  expect(await drop('butter')).toBe(true);
});
