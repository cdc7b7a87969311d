import { setImmediate } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { WindowOpenAnswer } from '#shell/types/index.ts';
import { createTabLinks } from './links.ts';
import type { Tab } from './tab.ts';

test.each([
  ['leaves whoever is writing there in their text', true, []],
  ['shows it to whoever has asked for it', false, ['orvan-browser:pages', 'orvan-browser:linked-page']],
])('a page that opens another one %s', async (_, whileWriting, told) => {
  const window = {};
  const pushToWindow = vi.fn();
  let answer = async (_request: object): Promise<WindowOpenAnswer> => ({ action: 'deny' });
  const view = {
    window,
    on() {},
    guardNavigation() {},
    answerWindowOpen(given: typeof answer) {
      answer = given;
    },
  };
  const source = { id: 'source', currentUrl: 'https://a.example/', view } as unknown as Tab;
  const links = createTabLinks({
    store: { selectedIn: () => source, windowOf: () => window, isLive: () => true, get: () => undefined },
    views: { viewOptionsFor: () => ({}), adopt: () => ({ id: 'opened', view }) },
    pageList: { listOpenBrowserPages: () => [], emitOpenBrowserPages() {}, browserViewState: () => ({}) },
    arranging: { placeLinkedBrowserPageAfterSource() {} },
    listeners: { ask: () => undefined, tell() {} },
    localFiles: { shownUrl: (url: string) => url },
    events: { pushToWindow },
    diagnostics: { logLinkedBrowserPage() {} },
  } as unknown as Parameters<typeof createTabLinks>[0]);
  links.routeLinksOf(source);

  const given = await answer({ url: 'https://b.example/', disposition: 'foreground-tab', whileWriting });
  if (given.action === 'adopt') given.created(source.view);
  await setImmediate();
  expect([given.action, pushToWindow.mock.calls.map(([, channel]) => channel)]).toEqual(['adopt', told]);
});
