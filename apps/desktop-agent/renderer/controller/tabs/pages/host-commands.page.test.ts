import { expect, test, vi } from 'vitest';

import type { HostBridge } from '../../../contracts/globals/host.ts';
import { TaskTabs } from '../../../page/workspace/task-tabs.ts';
import { WorkspaceStateStore } from '../../../page/workspace/workspace-state-store.ts';
import type { PageParts } from '../../page-parts.ts';
import { listenForCommands } from './host-commands.ts';

test.for([
  ['is shown in its own Space', 'work', undefined],
  ['leaves the screen to whoever has gone on to another Space', 'trip', 'background-tab'],
] as const)('a tab that is opened again %s', async ([, chosenLast, disposition]) => {
  const workspace = new WorkspaceStateStore();
  const openNewBrowserTab = vi.fn();
  let reopen = async (_: object) => {};
  const page = {
    stores: { browser: {}, tabs: new TaskTabs(), workspace },
    spaces: { whenLoaded: async () => {} },
    chromeSources: {
      getSpaces: () => [{ id: 'work' }, { id: 'trip' }],
      activateSpace: async () => workspace.activateSpace(chosenLast),
    },
    browser: { openMeantTab: (open: () => unknown) => open(), openNewBrowserTab },
    overlays: { closeToolbarPopovers: () => {} },
    tabStrip: { tabReopened: () => undefined },
    conversationChanges: {},
    lifetime: { add: () => {}, listen: () => {} },
  };
  const onReopenTab = (listener: typeof reopen) => {
    reopen = listener;
  };
  listenForCommands(page as unknown as PageParts, { onReopenTab } as unknown as HostBridge);

  await reopen({ url: 'https://a.example/', title: 'A', spaceId: 'work' });
  expect(openNewBrowserTab.mock.lastCall).toMatchObject([{ url: 'https://a.example/', spaceId: 'work' }]);
  expect(openNewBrowserTab.mock.lastCall?.[0].disposition).toBe(disposition);
});
