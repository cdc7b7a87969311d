import type { ServerResponse } from 'node:http';
import { expect, test } from 'vitest';

import { insideOf } from '#shell/shell.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import type { PageView } from '#shell/types/index.ts';
import { sendKey } from '#shell/views/input.ts';
import { TAB_AREA, type TestTabs, tabsOnOneEngine } from './testing/open-test-tabs.ts';

const openTestTabs = tabsOnOneEngine();

const LETTER = '<textarea autofocus></textarea>';

/** As a hand does: each letter comes to whoever has the window's keyboard by then. */
async function type({ shell }: TestTabs, { window }: PageView, text: string): Promise<void> {
  const { session } = insideOf(shell).framePages.any(window);
  for (const key of text) await sendKey(session, { key });
}

test('the keyboard goes to whom it was asked for last, and never away from the address box or to a page that is still to come', async () => {
  const asked = Promise.withResolvers<() => void>();
  await using site = await startTestSite({
    '/ui': '<input id="browser-address">',
    '/letter': LETTER,
    '/next': (_, response) => asked.resolve(() => response.end(LETTER)),
  });
  await using stage = await openTestTabs({ uiOrigin: site.origin });
  const { host, tabs } = stage;
  const { page } = await stage.openWindow();
  await page.load(`${site.origin}/ui`);
  await host.create({ url: `${site.otherOrigin}/letter`, bounds: TAB_AREA });
  const tab = await stage.loaded(`${site.otherOrigin}/letter`);
  const hasKeyboard = () => (page.state.focused ? 'window' : tab.view.state.focused && 'tab');
  await expect.poll(hasKeyboard).toBe('tab');

  await host.focusShell();
  await expect.poll(hasKeyboard).toBe('window');
  await Promise.all([host.focusPage(), host.focusShell()]);
  expect(hasKeyboard()).toBe('window');
  await page.evaluate('document.querySelector("input").focus()');
  await host.focusPage();
  expect(hasKeyboard()).toBe('window');

  await page.evaluate('document.activeElement.blur()');
  await host.focusPage();
  await expect.poll(hasKeyboard).toBe('tab');

  await host.focusShell();
  await expect.poll(hasKeyboard).toBe('window');
  const { completion } = tabs.startBrowserViewNavigation(tab, `${site.otherOrigin}/next`);
  await host.focusPage();
  const answer = await asked.promise;
  expect(hasKeyboard()).toBe('window');
  answer();
  await completion;
  await expect.poll(hasKeyboard).toBe('tab');
});

test("what is typed before the host hears that the window's page lets go of the keyboard is for the tab, too", async () => {
  await using site = await startTestSite({ '/ui': '<title>Window</title>', '/letter': LETTER });
  await using stage = await openTestTabs({ uiOrigin: site.origin });
  const { host } = stage;
  const { page } = await stage.openWindow();
  await page.load(`${site.origin}/ui`);
  await host.create({ url: `${site.otherOrigin}/letter`, bounds: TAB_AREA });
  const { view } = await stage.loaded(`${site.otherOrigin}/letter`);
  await expect.poll(() => view.state.focused).toBe(true);
  await host.focusShell();
  await expect.poll(() => page.state.focused).toBe(true);

  await page.evaluate('document.body.dataset.givesKeyboard = "1"');
  await type(stage, page, 'Dear');
  await host.focusPage();
  await type(stage, page, ' Ada');
  await expect.poll(() => view.evaluate('document.querySelector("textarea").value')).toBe('Dear Ada');
});

test('what is typed while a chosen tab comes on screen is for that one, in order', async () => {
  await using site = await startTestSite({
    '/ui': '<title>Window</title>',
    '/letter': LETTER,
    '/next': LETTER,
  });
  await using stage = await openTestTabs({ uiOrigin: site.origin });
  const { host } = stage;
  const { page } = await stage.openWindow();
  await page.load(`${site.origin}/ui`);
  const chosen = await stage.open(`${site.otherOrigin}/letter`);
  const tabs = [chosen, await stage.open(`${site.otherOrigin}/next`)];
  await host.focusShell();
  await expect.poll(() => page.state.focused).toBe(true);

  await page.evaluate('document.body.dataset.givesKeyboard = "1"');
  await type(stage, page, 'Dear');
  await host.show({ id: chosen.id, bounds: TAB_AREA, resumeOverlay: true });
  await type(stage, page, ' Ada');
  const written = () =>
    Promise.all(tabs.map(({ view }) => view.evaluate('document.querySelector("textarea").value')));
  await expect.poll(written).toEqual(['Dear Ada', '']);
});

test('whoever clicks beside a busy page that is just getting the keyboard types there, or in the tab that the click has chosen', async () => {
  let asked = Promise.withResolvers<ServerResponse>();
  await using site = await startTestSite({
    '/ui': '<input>',
    '/busy': LETTER,
    '/next': LETTER,
    '/work': (_, response) => asked.resolve(response),
  });
  await using stage = await openTestTabs({ uiOrigin: site.origin });
  const { host } = stage;
  const { page } = await stage.openWindow();
  await page.load(`${site.origin}/ui`);
  const next = await stage.open(`${site.otherOrigin}/next`);
  const busy = await stage.open(`${site.otherOrigin}/busy`);
  const written = () =>
    Promise.all(
      [page, busy.view, next.view].map((view) =>
        view.evaluate('document.querySelector("input, textarea").value'),
      ),
    );

  async function clickBesideBusyPage(then?: () => Promise<unknown>): Promise<void> {
    await page.evaluate('document.activeElement.blur()');
    await host.focusShell();
    await expect.poll(() => page.evaluate('document.hasFocus()')).toBe(true);
    asked = Promise.withResolvers();
    const work = busy.view.call(() => {
      const request = new XMLHttpRequest();
      request.open('GET', '/work', false);
      request.send();
    }, []);
    const finish = await asked.promise;
    const given = host.focusPage();
    await expect.poll(() => page.evaluate('document.hasFocus()')).toBe(false);
    await page.pointer({ type: 'click', x: 20, y: 20 });
    await then?.();
    await type(stage, page, 'Ada');
    finish.end();
    await Promise.all([work, given]);
  }

  await clickBesideBusyPage();
  await expect.poll(written).toEqual(['Ada', '', '']);
  await clickBesideBusyPage(async () => {
    await page.evaluate('document.activeElement.blur(); document.body.dataset.givesKeyboard = "1"');
    await host.show({ id: next.id, bounds: TAB_AREA, resumeOverlay: true });
  });
  await expect.poll(written).toEqual(['Ada', '', 'Ada']);
});
