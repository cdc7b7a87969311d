import { expect, onTestFinished, test, vi } from 'vitest';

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
  const open = listenBeside({
    selectedTabDocumentKind,
    hasPage,
    shownId: 'mail',
    resources: { browserLinkReturnPages },
  });
  open({ id: 'sign-in', url: 'https://login.example/', authentication: true, activate: true });
  expect(browserLinkReturnPages.get('sign-in')).toBe(openerId);
});

interface Beside {
  readonly selectedTabDocumentKind?: string;
  readonly hasPage?: boolean;
  readonly shownId: string;
  readonly resources: object;
  readonly askPanel?: object;
  readonly browserSurface?: object;
}

/** Listens on a page that shows a tab. The answer tells it of a page that another one has opened. */
function listenBeside(given: Beside): (opened: object) => void {
  const { selectedTabDocumentKind = 'web', hasPage = true, shownId, resources, ...parts } = given;
  const page = {
    stores: {
      browser: {
        resources,
        snapshot: () => ({ activeBrowserViewId: shownId, openBrowserPageState: [] }),
        isBrowserPanelVisible: () => hasPage,
        listedPage: () => undefined,
      },
      workspace: { snapshot: () => ({ selectedTabDocumentKind }), subscribe: () => () => {} },
    },
    assistant: { browserConversationOwner: () => ({ kind: 'page' }) },
    keyboard: { leaveForTab: () => {} },
    browserSurface: { begin: async () => null },
    lifetime: { add: () => {} },
    ...parts,
  } as unknown as PageParts;
  let open = (_: object) => {};
  const onLinkedPage = (listener: typeof open) => {
    open = listener;
  };
  listenForPageEvents(page, { onLinkedPage } as unknown as HostBridge);
  return open;
}

test.each([
  ['is being written', 'summarise thi', true, 0],
  ['was sent', '', true, 1],
  ['was left for the page', 'summarise thi', false, 1],
])(
  'a tab that a page opens comes to the front, or stays behind, when a question %s',
  (_, text, hasFocus, shown) => {
    const field = document.createElement('textarea');
    document.body.append(field);
    onTestFinished(() => field.remove());
    field.value = text;
    field.focus();
    vi.spyOn(document, 'hasFocus').mockReturnValue(hasFocus);
    onTestFinished(() => void vi.restoreAllMocks());
    const begin = vi.fn(async () => null);
    const open = listenBeside({
      shownId: 'shop',
      resources: { linkedPageOpeners: new Map() },
      askPanel: { field },
      browserSurface: { begin },
    });
    open({ id: 'offer', url: 'https://shop.example/offer', openerId: 'shop', activate: true });
    expect(begin).toHaveBeenCalledTimes(shown);
  },
);
