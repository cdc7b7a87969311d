import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';

import { startTestSite } from '#shell/testing/test-site.ts';
import type { PageView } from '#shell/types/index.ts';
import { TAB_AREA, tabsOnOneEngine } from '../tabs/testing/open-test-tabs.ts';
import { createLostWindows } from './lost-windows.ts';

const openTestTabs = tabsOnOneEngine();

test.for([
  { asked: 'never', steps: ['in front', 'activatePage'] },
  { asked: 'before', steps: ['activatePage'] },
  { asked: 'meanwhile', steps: ['activatePage'] },
])(
  'a window comes back with its tabs in their order, and over the first unless that shows what was asked for: $asked',
  async ({ asked, steps }) => {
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

    const done: string[] = [];
    const lostWindows = createLostWindows({
      workspace,
      tabs: () => tabs,
      draggedOut: () => ({
        async open(_, { inactive, prepare } = {}) {
          expect(inactive).toBe(asked === 'before');
          const window = await stage.openWindow();
          await window.hide();
          prepare?.(window);
          if (asked === 'meanwhile') {
            lostWindows.staysInFront(first);
            await expect.poll(() => window.state.visible).toBe(true);
          }
          return window;
        },
        async bringToFront() {
          done.push('in front');
        },
      }),
      windows: () => ({ ensureOrvanWindow: async () => undefined }),
      events: {
        pushToPage({ window }: PageView, event: string, tabId?: unknown) {
          if (event !== 'activatePage') return;
          done.push(event);
          // As with Home, which has no page of its own to load.
          const surface = tabs.getBrowserSurfaceCoordinator(window);
          surface.commit({ token: surface.begin({ tabId: String(tabId), mode: 'renderer' }).token });
        },
      },
      engineIsLost: () => false,
    });
    if (asked === 'before') lostWindows.staysInFront(first);
    await lostWindows.openSavedWindows();
    // Whatever is typed while its tab loads is meant for the window that lies over the other.
    expect(done).toEqual(steps);
    expect((await stage.host.listPages()).pages.map(({ id }) => id)).toEqual(['b', 'c', 'd']);

    // A window may tell of no focus when the person comes back to it.
    const [second] = workspace.registry.windows.filter((window) => window !== first);
    if (second) workspace.windowFocused(second);
    lostWindows.follow(first.page);
    await first.page.press({ key: 'Shift' });
    await expect.poll(() => workspace.workspaceWindows[0] === first).toBe(true);
  },
);
