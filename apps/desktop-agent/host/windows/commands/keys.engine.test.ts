import { expect, test } from 'vitest';

import { startTestSite } from '#shell/testing/test-site.ts';
import { openTestTabs, TAB_AREA } from '../../tabs/testing/open-test-tabs.ts';
import { browserShortcuts } from './browser-shortcuts.ts';
import { createShellCommands } from './commands.ts';
import { createKeyRouter } from './key-router.ts';

const NOTES_KEYS = `<script>var keys = []; onkeydown = (event) => void keys.push(event.key);</script>`;

test('the new-tab key reaches the window’s page once, wherever it is pressed, and never a website', async () => {
  await using site = await startTestSite({ '/ui': NOTES_KEYS, '/site': NOTES_KEYS });
  await using stage = await openTestTabs({ uiOrigin: site.origin });
  const { tabs, workspace } = stage;
  const window = await stage.openWindow();
  await window.page.load(`${site.origin}/ui`);
  await stage.host.create({ url: `${site.otherOrigin}/site`, bounds: TAB_AREA });
  const { view } = await stage.loaded(`${site.otherOrigin}/site`);

  const common = { platform: 'linux' as const, workspace, events: { pushToWindow() {} } };
  const commands = createShellCommands({ ...common, focusedWindow: () => window, tabs: () => tabs });
  const shortcuts = browserShortcuts({
    ...common,
    commands,
    tabs,
    offered: {},
    isDraggedOutWindow: () => false,
  });
  const { watchKeys } = createKeyRouter({
    workspace,
    tabOf: tabs.forView,
    selectedIn: tabs.selectedIn,
    browserShortcuts: () => shortcuts,
    altTapped() {},
  });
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
