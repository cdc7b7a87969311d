import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';

import { startTestSite } from '#shell/testing/test-site.ts';
import { openTestTabs, TAB_AREA } from '../tabs/testing/open-test-tabs.ts';
import { createLostWindows } from './lost-windows.ts';

test('a window comes back with its tabs in their order, whichever of them has its page already', async () => {
  await using site = await startTestSite();
  await using stage = await openTestTabs();
  const { tabs, workspace, profile } = stage;
  const file = join(profile.activeProfileRoot(), 'data', 'browser-session.json');
  const saved = ['a', 'b', 'c', 'd'].map((path) => ({ tabId: path, url: `${site.origin}/${path}` }));
  const other = { bounds: TAB_AREA, pageIds: ['d', 'b', 'c'], selectedId: 'c', key: 'second' };
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, JSON.stringify({ version: 5, tabs: saved, otherWindows: [other] }));
  tabs.restoreBrowserSessionState(await stage.openWindow());
  await tabs.reviveMinimizedBrowserPage('b');

  const lostWindows = createLostWindows({
    workspace,
    tabs: () => tabs,
    draggedOut: () => ({
      async open(_, { prepare } = {}) {
        const window = await stage.openWindow();
        prepare?.(window);
        return window;
      },
      bringToFront: async () => {},
    }),
    windows: () => ({ ensureOrvanWindow: async () => undefined }),
    events: { pushToPage() {} },
    engineIsLost: () => false,
  });
  await lostWindows.openSavedWindows();
  expect((await stage.host.listPages()).pages.map(({ id }) => id)).toEqual(['b', 'c', 'd']);
});
