import { expect, test } from 'vitest';

import { insideOf } from '#shell/shell.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import type { ShellWindow } from '#shell/types/index.ts';
import { openTestTabs } from '../tabs/testing/open-test-tabs.ts';
import { tabsOfWindows } from './shell-windows.ts';
import { createTestWindows } from './testing/test-windows.ts';

test('the tabs of a window close with it, but those of the primary one move to the oldest left', async () => {
  await using site = await startTestSite();
  await using stage = await openTestTabs();
  const { shell, tabs, workspace } = stage;
  const { windows } = createTestWindows({ ...shell, workspace, tabs: tabsOfWindows(() => tabs) });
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

  await third.close();
  expect(listed(primary)).toEqual(['a', 'b']);
  // As the person does. Both pages live on while the engine waits for an answer.
  void insideOf(shell)
    .framePages.any(primary)
    .session.send('Page.close')
    .catch(() => {});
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
