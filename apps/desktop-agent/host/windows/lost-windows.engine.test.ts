import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';

import { startTestSite } from '#shell/testing/test-site.ts';
import { openTestTabs, TAB_AREA } from '../tabs/testing/open-test-tabs.ts';
import { createLostWindows } from './lost-windows.ts';

test.for([
  { asked: false, comesForward: 1 },
  { asked: true, comesForward: 0 },
])(
  'a window comes back with its tabs in their order, and over the first unless that shows what was asked for: $asked',
  async ({ asked, comesForward }) => {
    await using site = await startTestSite();
    await using stage = await openTestTabs();
    const { tabs, workspace, profile } = stage;
    const file = join(profile.activeProfileRoot(), 'data', 'browser-session.json');
    const saved = ['a', 'b', 'c', 'd'].map((path) => ({ tabId: path, url: `${site.origin}/${path}` }));
    const other = {
      bounds: TAB_AREA,
      pageIds: ['d', 'b', 'c'],
      selectedId: 'c',
      inFront: true,
      key: 'second',
    };
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, JSON.stringify({ version: 5, tabs: saved, otherWindows: [other] }));
    const first = await stage.openWindow();
    workspace.add(first);
    tabs.restoreBrowserSessionState(first);
    await tabs.reviveMinimizedBrowserPage('b');

    const bringToFront = vi.fn(async () => {});
    const lostWindows = createLostWindows({
      workspace,
      tabs: () => tabs,
      draggedOut: () => ({
        async open(_, { prepare } = {}) {
          const window = await stage.openWindow();
          prepare?.(window);
          return window;
        },
        bringToFront,
      }),
      windows: () => ({ ensureOrvanWindow: async () => undefined }),
      events: { pushToPage() {} },
      engineIsLost: () => false,
    });
    if (asked) lostWindows.staysInFront(first);
    await lostWindows.openSavedWindows();
    expect(bringToFront).toHaveBeenCalledTimes(comesForward);
    expect((await stage.host.listPages()).pages.map(({ id }) => id)).toEqual(['b', 'c', 'd']);

    // A window may tell of no focus when the person comes back to it.
    const [second] = workspace.registry.windows.filter((window) => window !== first);
    if (second) workspace.windowFocused(second);
    lostWindows.follow(first.page);
    await first.page.press({ key: 'Shift' });
    await expect.poll(() => workspace.workspaceWindows[0] === first).toBe(true);
  },
);
