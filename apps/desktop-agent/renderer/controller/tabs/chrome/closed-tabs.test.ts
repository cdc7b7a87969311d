import { expect, test, vi } from 'vitest';

import type { PageParts } from '../../page-parts.ts';
import { createClosedTabs } from './closed-tabs.ts';

test('a closed tab is opened again once, from the list or by the shortcut', async () => {
  const url = (name: string) => `https://${name}.example/`;
  const remembered = [url('terms'), url('shop')];
  const asked: number[] = [];
  const activateSpace = vi.fn();
  let closedElsewhere = 0;
  vi.stubGlobal('sessionStorage', { getItem: () => null, setItem() {} });
  const preferences = new Map<string, string>();
  vi.stubGlobal('window', {
    OrvanPreferenceStorage: {
      getUiPreference: (key: string) => preferences.get(key) ?? null,
      setUiPreference: (key: string, text: string) => preferences.set(key, text),
    },
    orvanBrowser: {
      getRecentlyClosed: async () => ({
        ok: true,
        entries: remembered.map((url, index) => ({
          index,
          url,
          title: url,
          spaceId: 'work',
          taskOwnerId: null,
          closedAt: closedElsewhere,
        })),
      }),
      reopenRecentlyClosed: async (index: number) => ({ ok: asked.push(index) > 0 }),
    },
  });
  const openNewBrowserTab = vi.fn(async () => true);
  const openExistingBrowserPage = vi.fn(async () => true);
  const openInternalAddress = vi.fn(async () => true);
  const openWindow = () => createClosedTabs(page);
  const page = {
    stores: {
      browser: {
        listedPage: () => undefined,
        snapshot: () => ({ browserTabOrder: ['forgotten', 'terms', 'shop'] }),
      },
      taskTabs: {
        resolveTaskId: (id: string) => (id === 'poem' ? id : ''),
        get: () => undefined,
        nativeIdFor: () => '',
        url: (id: string) => `orvanta://tasks/${id}`,
      },
      workspace: { snapshot: () => ({ activeSpaceId: 'work' }) },
    },
    chromeSources: { activateSpace },
    tabStrip: { openAt: (_: unknown, open: () => unknown) => open() },
    documents: { openInternalAddress },
    browser: {
      closeOpenBrowserPage: async () => true,
      renderOpenBrowserPages() {},
      openNewBrowserTab,
      openExistingBrowserPage,
    },
  } as unknown as PageParts;
  const closed = openWindow();
  for (const name of ['forgotten', 'shop', 'terms'])
    await closed.close({ id: name, url: url(name), title: name, spaceId: 'work' } as Parameters<
      typeof closed.close
    >[0]);
  const listed = () => closed.list().map(({ id }) => id);

  const shop = closed.list()[1];
  if (shop) await closed.reopenClosedTab(shop);
  expect([asked, openNewBrowserTab.mock.calls]).toEqual([[1], []]);
  // The host tells of each, whoever asked for it.
  expect(closed.reopened({ url: url('shop') })).toBe(2);
  closed.reopened({ url: url('terms') });
  expect(listed()).toEqual(['forgotten']);
  const [forgotten] = closed.list();
  if (forgotten) await closed.reopenClosedTab(forgotten);
  expect(openNewBrowserTab).toHaveBeenCalledOnce();
  expect(listed()).toEqual([]);

  // One was closed in another window, and one opened again there.
  await closed.close({ id: 'own', url: url('own'), title: 'own' } as Parameters<typeof closed.close>[0]);
  remembered.splice(0, 2, url('elsewhere'));
  await closed.catchUp();
  expect(closed.list()).toMatchObject([{ url: url('elsewhere'), spaceId: 'work' }]);

  // The shortcut takes the newest, whoever remembers it, and leads to its Space.
  const poem = {
    id: 'poem',
    url: 'orvanta://tasks/poem',
    title: 'Poem',
    iconUrl: '',
    spaceId: 'home',
    internal: false,
    isTask: true,
  };
  await closed.close(poem as Parameters<typeof closed.close>[0]);
  await closed.reopenLast();
  expect([openExistingBrowserPage.mock.lastCall, activateSpace.mock.calls]).toEqual([[poem.url], [['home']]]);
  // Here a tab with the address of the newest was closed earlier.
  for (const tab of [{ id: 'later', url: url('later'), title: 'later' }, poem])
    await closed.close(tab as Parameters<typeof closed.close>[0]);
  remembered.splice(0, 1, url('later'));
  closedElsewhere = Date.now() + 1_000;
  asked.length = 0;
  await closed.reopenLast();
  expect(asked).toEqual([0]);

  // Two quick presses bring back two tabs.
  remembered.length = 0;
  closed.clear();
  for (const tab of [{ id: 'note', url: url('note'), title: 'Note', spaceId: 'work', internal: true }, poem])
    await closed.close(tab as Parameters<typeof closed.close>[0]);
  await Promise.all([closed.reopenLast(), closed.reopenLast()]);
  expect(listed()).toEqual([]);
  // An ordinary tab can't show it.
  expect(openInternalAddress).toHaveBeenCalledExactlyOnceWith(url('note'));

  // A conversation outlasts the window that it was closed in.
  await closed.close(poem as Parameters<typeof closed.close>[0]);
  openExistingBrowserPage.mockClear();
  const other = openWindow();
  await other.reopenLast();
  await other.reopenLast();
  expect(openExistingBrowserPage.mock.calls).toEqual([[poem.url]]);
  await closed.catchUp();
  expect(listed()).toEqual([]);
});

test('a closed tab keeps its place over a start, in its own window', async () => {
  const preferences = new Map<string, string>();
  vi.stubGlobal('sessionStorage', { getItem: () => null, setItem() {} });
  vi.stubGlobal('window', {
    OrvanPreferenceStorage: {
      getUiPreference: (key: string) => preferences.get(key) ?? null,
      setUiPreference: (key: string, text: string) => preferences.set(key, text),
    },
  });
  const page = {
    stores: {
      browser: {
        listedPage: () => undefined,
        snapshot: () => ({ browserTabOrder: ['home', 'shop', 'news'] }),
      },
      taskTabs: { resolveTaskId: () => '', get: () => undefined, nativeIdFor: () => '' },
    },
    browser: { closeOpenBrowserPage: async () => true, renderOpenBrowserPages() {} },
  } as unknown as PageParts;
  function openWindow(ownKey: string, takesAll: boolean, ...otherWindows: readonly string[]) {
    const closed = createClosedTabs(page);
    closed.beginIn({ ownKey, takesAll, otherWindows });
    return closed;
  }
  const [first, second] = [openWindow('first', true, 'second'), openWindow('second', false, 'first')];
  await first.close({ id: 'shop' } as Parameters<typeof first.close>[0]);
  await second.close({ id: 'news' } as Parameters<typeof first.close>[0]);

  const after = openWindow('first after the start', true, 'second');
  const placesOf = (...ids: string[]) => ids.map((tabId) => after.reopened({ returning: { tabId } }));
  expect(placesOf('shop', 'news')).toEqual([1, undefined]);

  // Opened again before it is quite gone.
  const closing = after.close({ id: 'news' } as Parameters<typeof first.close>[0]);
  expect(placesOf('news')).toEqual([2]);
  await closing;
});
