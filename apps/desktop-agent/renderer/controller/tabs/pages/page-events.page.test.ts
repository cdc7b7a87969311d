import { expect, test } from 'vitest';

import type { HostBridge } from '../../../contracts/globals/host.ts';
import type { PageParts } from '../../page-parts.ts';
import { listenForPageEvents } from './page-events.ts';

test.for([
  ['web', true, 'mail'],
  ['task', true, 'mail'],
  // The page that was open before it is no part of it.
  ['task', false, undefined],
] as const)('a sign-in begun in a tab of kind %s, with a page: %s, leads back to %s', async (given) => {
  const [selectedTabDocumentKind, hasPage, openerId] = given;
  const browserLinkReturnPages = new Map<string, string>();
  const page = {
    stores: {
      browser: {
        resources: { browserLinkReturnPages },
        snapshot: () => ({ activeBrowserViewId: 'mail', openBrowserPageState: [] }),
        isBrowserPanelVisible: () => hasPage,
        listedPage: () => undefined,
      },
      workspace: { snapshot: () => ({ selectedTabDocumentKind }), subscribe: () => () => {} },
    },
    assistant: { browserConversationOwner: () => ({ kind: 'page' }) },
    keyboard: { leaveForTab: () => {} },
    browserSurface: { begin: async () => null },
    lifetime: { add: () => {} },
  } as unknown as PageParts;
  let open = (_: object) => {};
  const onLinkedPage = (listener: typeof open) => {
    open = listener;
  };
  listenForPageEvents(page, { onLinkedPage } as unknown as HostBridge);
  open({ id: 'sign-in', url: 'https://login.example/', authentication: true, activate: true });
  expect(browserLinkReturnPages.get('sign-in')).toBe(openerId);
});
