import { expect, test } from 'vitest';

import { insideOf } from '#shell/shell.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import type { PageView, ShellWindow } from '#shell/types/index.ts';
import { TAB_AREA, type TestTabs, tabsOnOneEngine } from '../../tabs/testing/open-test-tabs.ts';
import { browserShortcuts } from './browser-shortcuts.ts';
import { createShellCommands } from './commands.ts';
import { createKeyRouter } from './key-router.ts';

const openTestTabs = tabsOnOneEngine();

const NOTES_KEYS = `<script>var keys = []; onkeydown = (event) => void keys.push(event.key);</script>`;

/** The browser's keys work in the window and in these pages. `open` does what the UI does when it is asked for a document. */
function bindKeys(
  { tabs, workspace }: TestTabs,
  window: ShellWindow,
  open: (document: { url: string }) => unknown = () => {},
) {
  const events = {
    pushToWindow: (_: unknown, __: unknown, document?: unknown) => open(document as { url: string }),
  };
  const common = { platform: 'linux' as const, workspace, events };
  const commands = createShellCommands({
    ...common,
    focusedWindow: () => window,
    tabs: () => tabs,
    frontend: { isNavigationReady: () => true },
  });
  const shortcuts = browserShortcuts({
    ...common,
    commands,
    tabs,
    offered: {},
    isDraggedOutWindow: () => false,
  });
  return createKeyRouter({
    workspace,
    tabOf: tabs.forView,
    selectedIn: tabs.selectedIn,
    browserShortcuts: () => shortcuts,
    altTapped() {},
  });
}

/** A key with Control and then a text, as the system sends them: all are on their way before the keyboard moves. */
async function typeAfterKey({ shell }: TestTabs, page: PageView, key: string, text: string): Promise<void> {
  // A key can't be older than its page.
  await expect.poll(() => page.evaluate('performance.now()')).toBeGreaterThan(1_500);
  const keyboard = insideOf(shell).sessions.session(page);
  const control = { key, modifiers: 2, windowsVirtualKeyCode: key.toUpperCase().charCodeAt(0) };
  const begun = Date.now() / 1_000 - 1;
  const presses = [control, ...[...text].map((letter) => ({ key: letter, text: letter }))].flatMap(
    (press, place) =>
      (['keyDown', 'keyUp'] as const).map((type) =>
        keyboard.send('Input.dispatchKeyEvent', { type, timestamp: begun + place / 20, ...press }),
      ),
  );
  await Promise.all(presses);
}

test('the new-tab key reaches the window’s page once, wherever it is pressed, and never a website', async () => {
  await using site = await startTestSite({ '/ui': NOTES_KEYS, '/site': NOTES_KEYS });
  await using stage = await openTestTabs({ uiOrigin: site.origin });
  const window = await stage.openWindow();
  await window.page.load(`${site.origin}/ui`);
  await stage.host.create({ url: `${site.otherOrigin}/site`, bounds: TAB_AREA });
  const { view } = await stage.loaded(`${site.otherOrigin}/site`);

  const { watchKeys } = bindKeys(stage, window);
  const keysOf = (page = window.page) => page.evaluate('keys.join()', { world: 'page' });
  for (const page of [window.page, view]) watchKeys(page);

  // A page that has just arrived gets the keyboard a moment later.
  await expect.poll(() => view.state.focused).toBe(true);
  // A click moves the keyboard behind the back of the window, which must still be able to take it back.
  for (const [page, expected] of [
    [window.page, 't'],
    [view, 't,t'],
    [view, 't,t,t'],
  ] as const) {
    await page.pointer({ type: 'click', x: 5, y: 5 });
    await expect.poll(() => page.state.focused).toBe(true);
    await page.press({ key: 't', control: true });
    await expect.poll(keysOf).toBe(expected);
  }
  expect(await keysOf(view)).toBe('');
});

test('the address key leads out of the product’s own documents without asking them', async () => {
  const deaf = `<html data-orvanta-route-ready="true"><script>onkeydown = (event) => event.preventDefault();</script>`;
  await using site = await startTestSite({ '/ui': NOTES_KEYS, '/': deaf });
  await using stage = await openTestTabs({ uiOrigin: site.origin });
  const window = await stage.openWindow();
  await window.page.load(`${site.origin}/ui`);
  const { id } = await stage.host.open({ id: 'history', url: 'orvanta://history', bounds: TAB_AREA });
  const tab = stage.tabs.get(id);
  if (!tab) throw new Error('The document has no tab.');
  stage.tabs.presentBrowserView(tab, { bounds: TAB_AREA });
  bindKeys(stage, window).watchKeys(tab.view);
  await expect.poll(() => tab.view.state.focused).toBe(true);
  await tab.view.press({ key: 'l', control: true });
  await expect.poll(() => window.page.evaluate('keys.join()', { world: 'page' })).toBe('l');
});

test('what is typed after the key for the history is searched for there, in place of the last search', async () => {
  const library = `<html data-orvanta-route-ready="true"><input type="search" hidden><input type="search" id="search">`;
  await using site = await startTestSite({ '/': library, '/letter': '<textarea autofocus></textarea>' });
  await using stage = await openTestTabs({ uiOrigin: site.origin });
  const window = await stage.openWindow();
  await window.page.load(`${site.origin}/ui`);
  const letter = `${site.otherOrigin}/letter`;
  await stage.host.create({ url: letter, bounds: TAB_AREA });
  const { view } = await stage.loaded(letter);
  const open = async ({ url }: { url: string }) => {
    const opened = await stage.host.open({ id: 'history', url, bounds: TAB_AREA });
    const tab = stage.tabs.get(opened.id);
    if (!tab) return;
    watchKeys(tab.view);
    stage.tabs.presentBrowserView(tab, { bounds: TAB_AREA });
  };
  const { watchKeys } = bindKeys(stage, window, open);
  for (const page of [window.page, view]) watchKeys(page);
  await expect.poll(() => view.state.focused).toBe(true);

  const history = () => stage.tabs.selectedIn(window)?.view ?? view;
  const searched = () => history().evaluate('document.getElementById("search")?.value');
  await typeAfterKey(stage, view, 'h', 'bread');
  await expect.poll(searched).toBe('bread');
  expect(await view.evaluate('document.querySelector("textarea").value')).toBe('');
  await typeAfterKey(stage, history(), 'h', 'mill');
  await expect.poll(searched).toBe('mill');
});

test('what is typed right after the key that closes a tab is written in the tab that takes its place', async () => {
  await using site = await startTestSite({ '/ui': '', '/letter': '<textarea autofocus></textarea>' });
  await using stage = await openTestTabs({ uiOrigin: site.origin });
  const window = await stage.openWindow();
  await window.page.load(`${site.origin}/ui`);
  const open = async (name: string) => {
    const url = `${site.otherOrigin}/letter?${name}`;
    return stage.open(url);
  };
  const [next, closing] = [await open('next'), await open('closing')];
  const choosing = (change: string) => window.page.evaluate(change);
  let typed: Promise<void> | undefined;
  const { watchKeys } = bindKeys(stage, window, async () => {
    await choosing('document.body.dataset.choosingTab = 1');
    stage.tabs.presentBrowserView(next, { bounds: TAB_AREA });
    // What it has yet to be sent would go with it.
    await typed;
    await stage.tabs.closeBrowserPage(closing.id);
    await choosing('delete document.body.dataset.choosingTab');
  });
  for (const page of [window.page, next.view, closing.view]) watchKeys(page);
  await expect.poll(() => closing.view.state.focused).toBe(true);
  typed = typeAfterKey(stage, closing.view, 'w', 'Dear Ada');
  await expect.poll(() => next.view.evaluate('document.querySelector("textarea").value')).toBe('Dear Ada');
});
