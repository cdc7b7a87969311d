/*
 * Connects a page-automation library to a running shell through its automation endpoint, and
 * checks what the library can do and see there. One shell, window, site and connection serve all
 * tests. Pages that the library opens appear as views of the shell, and offered views that the
 * shell opens appear as pages of the library. Some tests compare the full list of open pages, so
 * each test has to close what it opened.
 */
import { type Browser, chromium } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { insideOf } from '../shell.ts';
import { waitLonger } from '../testing/shared-browser.ts';
import { startTestShell, type TestShell } from '../testing/test-shell.ts';
import { startTestSite, type TestSite } from '../testing/test-site.ts';
import type { AutomationEndpoint, PageView, ShellWindow } from '../types/index.ts';

let started: TestShell;
let site: TestSite;
let window: ShellWindow;
let endpoint: AutomationEndpoint;
let browser: Browser;

const bounds = { x: 0, y: 0, width: 600, height: 400 };
/**
 * The answer depends on the current address, so a view can stop being offered while it is open.
 */
const isOffered = (view: PageView) => view.partition === 'web' && !view.state.url.endsWith('/private');

beforeAll(async () => {
  // Saving copies the field into the title, so the title proves that both the typing and the click
  // arrived.
  site = await startTestSite({
    '/form': `<title>Form</title><label>Name <input></label>
      <button onclick="document.title = document.querySelector('input').value">Save</button>`,
    '/opener': '<title>Opener</title><a href="/form" target="_blank">Open</a>',
  });
  started = await startTestShell();
  window = await started.openWindow();
  endpoint = await started.shell.automation.open({
    port: 0,
    secret: 'known-to-few',
    offers: isOffered,
    // Pages that the library asks for become visible web views in the shared window.
    newView: () => ({ window, partition: 'web', visible: true, bounds }),
  });
  browser = waitLonger(await chromium.connectOverCDP(endpoint.url));
});

// Undoes the setup in reverse. The optional calls matter when the setup failed halfway and the
// later variables were never set.
afterAll(async () => {
  await browser?.close();
  await endpoint?.close();
  await started?.[Symbol.asyncDispose]();
  await site?.[Symbol.asyncDispose]();
});

test('a page-automation library works in views as in ordinary pages', async () => {
  const page = await context().newPage();
  await page.goto(`${site.origin}/form`);
  await page.getByLabel('Name').fill('Ada');
  await page.getByRole('button', { name: 'Save' }).click();
  expect(await page.title()).toBe('Ada');
  // The title `Ada` was set by script alone, so a real reload brings back `Form`.
  await page.reload();
  expect(await page.title()).toBe('Form');
  expect(window.state.closed).toBe(false);

  const session = await page.context().newCDPSession(page);
  const { targetInfo } = await session.send('Target.getTargetInfo');
  // The target id is what ties the library's page to the shell's view.
  const view = started.shell.views.byTargetId(targetInfo.targetId);
  expect([targetInfo.type, view?.state.url]).toEqual(['page', `${site.origin}/form`]);
  // A hidden view must still give a picture. The data is base64 text, and the length only rules
  // out an empty one.
  await view?.setVisible(false);
  const { data } = await session.send('Page.captureScreenshot');
  expect(data.length).toBeGreaterThan(100);
  // Else the library would keep what it has for each session, and the runtime opens several for every tab.
  const ended = new Promise((resolve) => session.on('close', resolve));
  await session.detach();
  await ended;
  await page.close();
  expect(view?.state.closed).toBe(true);
});

test('suggestions for what it types never cover the page', async () => {
  const page = await context().newPage();
  await page.setContent(`<input list="names"><datalist id="names"><option>Ada<option>Adam</datalist>
    <br><button onclick="document.title = 'Saved'">Save</button>`);
  // Both names match `a`, so a list of suggestions could open over the button below and catch the
  // click.
  await page.getByRole('combobox').pressSequentially('a');
  await page.getByRole('button').click();
  expect(await page.title()).toBe('Saved');
  await page.close();
});

test('what it types reaches its own page and leaves the keyboard to the person', async () => {
  const field = '<input autofocus>';
  await window.page.load(`data:text/html,${field}`);
  // The click gives the window's own page the keyboard, which it must still have after the library
  // has typed elsewhere.
  await window.page.pointer({ type: 'click', x: 20, y: 20 });
  await expect.poll(() => window.page.state.focused).toBe(true);
  const page = await context().newPage();
  await page.setContent(field);
  const input = page.getByRole('textbox');
  await input.fill('se');
  // With the caret at the end, the single keys add to the filled text: `se` and `cret` make
  // `secret`.
  await input.press('End');
  await input.pressSequentially('cret');
  expect(await input.inputValue()).toBe('secret');

  await expect.poll(() => window.page.state.focused).toBe(true);
  await window.page.press({ key: 'a' });
  // Exactly `a`: none of the letters typed by the library ended up in this field.
  expect(await window.page.evaluate('document.querySelector("input").value')).toBe('a');
  await page.close();
});

test('it sees only what it is offered, and loses a page that becomes private', async () => {
  const view = await started.shell.views.create({ window, partition: 'web' });
  await view.load(`${site.origin}/shown`);
  const page = await waitForPage('/shown');
  expect(openPaths()).toEqual(['/shown']);

  const session = await browser.newBrowserCDPSession();
  const { targetInfos } = await session.send('Target.getTargets');
  expect(targetInfos.map(({ url }) => url)).toEqual([`${site.origin}/shown`]);
  // The window's own page exists but isn't offered, so asking for it by its right id must fail as
  // if there were none.
  const { targetId } = window.page;
  await expect(session.send('Target.attachToTarget', { targetId, flatten: true })).rejects.toThrow(
    'No target',
  );
  await expect(session.send('Browser.close')).rejects.toThrow('not offered');
  const pageSession = await page.context().newCDPSession(page);
  await expect(pageSession.send('Target.getTargets')).rejects.toThrow('not offered');

  // Listening starts before the load, or the event could pass unnoticed.
  const closed = page.waitForEvent('close');
  await view.load(`${site.origin}/private`);
  await closed;
  // A session opened while the page was still offered must not outlive that.
  await expect(pageSession.send('Runtime.evaluate', { expression: '1' })).rejects.toThrow();
  expect(openPaths()).toEqual([]);
  // Only the library lost the page; the view itself is still open and has to be closed here.
  await view.close();
});

test('a page that has crashed can be worked with again once it is loaded anew', async () => {
  const view = await started.shell.views.create({ window, partition: 'web' });
  await view.load(`${site.origin}/form`);
  const lost = await waitForPage('/form');
  const closed = new Promise((resolve) => lost.once('close', resolve));
  // Sent through the shell's own session and not awaited, since a crashing page may never answer;
  // a rejection is ignored.
  insideOf(started.shell)
    .sessions.session(view)
    .send('Page.crash')
    .catch(() => {});
  await closed;
  expect(openPaths()).toEqual([]);

  await view.load(`${site.origin}/form`);
  // The library's old page object stays closed, so the same view has to be looked up as a new
  // page.
  const page = await waitForPage('/form');
  await page.getByLabel('Name').fill('Ada');
  expect(await page.getByLabel('Name').inputValue()).toBe('Ada');
  await view.close();
});

test('without the secret there is no way in', async () => {
  // Only the port is taken over, so both attempts reach the right listener without the rest of the
  // address.
  const { port } = new URL(endpoint.url);
  await expect(chromium.connectOverCDP(`ws://127.0.0.1:${port}/guessed`)).rejects.toThrow('400');
  await expect(chromium.connectOverCDP(`http://127.0.0.1:${port}`)).rejects.toThrow();
});

function context() {
  const [first] = browser.contexts();
  if (!first) throw new Error('The browser has no context.');
  return first;
}

const openPaths = () =>
  context()
    .pages()
    .map((page) => new URL(page.url()).pathname);

async function waitForPage(path: string) {
  // The library learns of a view's changes with some delay, so the list is polled. The page can
  // still go between this and the search below, which then throws.
  await expect.poll(openPaths).toContain(path);
  const page = context()
    .pages()
    .find((one) => one.url().endsWith(path));
  if (!page) throw new Error('The page has gone.');
  return page;
}
