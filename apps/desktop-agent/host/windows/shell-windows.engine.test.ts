import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';

import { insideOf } from '#shell/shell.ts';
import { createPerson } from '#shell/testing/person.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import { sendForm, type TestTabs, tabsOnOneEngine } from '../tabs/testing/open-test-tabs.ts';
import { tabsOfWindows } from './shell-windows.ts';
import { createTestWindows } from './testing/test-windows.ts';

const openTestTabs = tabsOnOneEngine();

test('the tabs of a window close with it, but those of the primary one move to the oldest left', async () => {
  await using site = await startTestSite();
  await using stage = await openTestTabs();
  const { shell, tabs, workspace } = stage;
  const person = createPerson(shell);
  const { windows } = createTestWindows({
    ...shell,
    workspace,
    tabs: tabsOfWindows(() => tabs, shell.dialogs),
  });
  const secondary = { primary: false, bounds: { x: 50, y: 50, width: 900, height: 600 } } as const;
  const primary = await windows.createWindow();
  const heir = await windows.createWindow(secondary);
  const third = await windows.createWindow(secondary);
  expect(workspace.current).toBe(primary);
  expect(heir.state.visible).toBe(false);

  for (const [window, path] of [
    [primary, 'a'],
    [primary, 'b'],
    [third, 'c'],
  ] as const) {
    await tabs.createNativeBrowserPage(window, { url: `${site.origin}/${path}`, activate: false });
    await stage.loaded(`${site.origin}/${path}`);
  }
  const listed = (window: ShellWindow) => tabs.listOpenBrowserPages(window).map(({ url }) => url.at(-1));

  const typed = await stage.loaded(`${site.origin}/c`);
  await typed.view.evaluate('document.body.appendChild(document.createElement("textarea")).focus()');
  await third.show({ focus: true });
  tabs.presentBrowserView(typed);
  for (const key of 'Dear Sam, thank you') await typed.view.press({ key });
  for (const answer of ['Keep it open', 'Close window']) {
    const closing = third.close();
    await person.press(answer);
    expect(await closing).toBe(answer === 'Close window');
  }
  expect(listed(primary)).toEqual(['a', 'b']);
  await sendForm(await stage.loaded(`${site.origin}/b`));
  const { session } = insideOf(shell).framePages.any(primary);
  // As the person does.
  const pressClose = () => void session.send('Page.close').catch(() => {});
  pressClose();
  await person.press('Keep it open');
  expect(listed(primary)).toEqual(['a', 'b']);
  // The window hears no second press before it is done with the first.
  await expect
    .poll(() => {
      pressClose();
      return person.read();
    })
    .not.toBe('');
  await person.press('Close window');
  await expect.poll(() => primary.state.closed).toBe(true);
  expect(workspace.current).toBe(heir);
  expect(workspace.workspaceWindows).toHaveLength(1);
  expect(listed(heir)).toEqual(['a', 'b']);
  expect((await stage.loaded(`${site.origin}/b`)).view.window).toBe(heir);
  expect(tabs.recentlyClosed().map(({ url }) => url.at(-1))).toEqual(['c']);

  // As a second launch does.
  await windows.focusOrvanWindow();
  await heir.maximize();
  await windows.focusOrvanWindow();
  expect(heir.state).toMatchObject({ visible: true, maximized: true });
});

async function openTwoWindows({ shell, tabs, workspace }: TestTabs) {
  const tabsOf = tabsOfWindows(() => tabs, shell.dialogs);
  const { windows } = createTestWindows({ ...shell, workspace, tabs: tabsOf });
  const primary = await windows.createWindow();
  const bounds = { x: 50, y: 50, width: 900, height: 600 };
  const other = await windows.createWindow({ primary: false, bounds });
  tabs.restoreBrowserSessionState(primary);
  return { primary, other };
}

test('windows that are closed in quick succession keep their tabs for the next start', async () => {
  await using site = await startTestSite();
  await using stage = await openTestTabs();
  const { tabs, profile } = stage;
  const { primary, other } = await openTwoWindows(stage);
  for (const [window, path] of [
    [primary, 'a'],
    [primary, 'b'],
    [other, 'c'],
  ] as const) {
    await tabs.createNativeBrowserPage(window, { url: `${site.origin}/${path}`, activate: false });
    await stage.loaded(`${site.origin}/${path}`);
  }

  expect(await Promise.all([primary.close(), other.close()])).toEqual([true, true]);
  const saved = await readFile(join(profile.activeProfileRoot(), 'data', 'browser-session.json'), 'utf8');
  const urls = JSON.parse(saved).tabs.map(({ url }: { url: string }) => url.at(-1));
  expect(urls.sort()).toEqual(['a', 'b', 'c']);
});

test('a window hands over the tabs that wait for their pages, and waits for no site itself', async () => {
  let asked = 0;
  await using site = await startTestSite({
    '/once': (_, response) => void (asked++ || response.end('once')),
    '/never': () => {},
  });
  await using stage = await openTestTabs();
  const { tabs, profile } = stage;
  const file = join(profile.activeProfileRoot(), 'data', 'browser-session.json');
  const saved = ['a', 'b'].map((path) => ({ tabId: path, url: `${site.origin}/${path}` }));
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, JSON.stringify({ version: 5, tabs: saved }));
  const { primary, other: heir } = await openTwoWindows(stage);
  await tabs.createNativeBrowserPage(primary, { url: `${site.origin}/once`, activate: false });
  const loaded = await stage.loaded(`${site.origin}/once`);
  await loaded.view.evaluate('void setTimeout(() => { location = "/never?next"; })');
  tabs.createNativeBrowserPage(primary, { url: `${site.origin}/never`, activate: false }).catch(() => {});
  await expect.poll(() => site.requests.filter(({ url }) => url?.startsWith('/never'))).toHaveLength(2);

  expect(await primary.close()).toBe(true);
  const paths = tabs.listOpenBrowserPages(heir).map(({ url }) => new URL(url).pathname);
  expect(paths).toEqual(['/a', '/b', '/once', '/never']);
  expect(tabs.recentlyClosed()).toEqual([]);
});
