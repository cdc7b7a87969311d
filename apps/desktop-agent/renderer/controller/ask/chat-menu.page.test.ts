import { afterEach, expect, test, vi } from 'vitest';

import type { PageParts } from '../page-parts.ts';
import { createChatMenu } from './chat-menu.ts';

afterEach(() => vi.unstubAllGlobals());

/** What a test doesn't look at does nothing. */
const idle = <Known extends object>(known: Known) =>
  new Proxy(known, { get: (own, name) => Reflect.get(own, name) ?? (() => undefined) });

// `isHere` is what `document.hasFocus()` answers once the page has been presented: false leaves
// the focus on 'elsewhere', true moves it to 'command'.
test.for([
  ['stays with whoever works in the page by then', false, 'elsewhere'],
  ['goes to the new chat otherwise', true, 'command'],
] as const)('once a chat has taken over a page, the keyboard %s', async ([, isHere, focused]) => {
  document.body.innerHTML = '<textarea id="command"></textarea><button id="elsewhere"></button>';
  vi.stubGlobal('OrvanRenderer', { getFeature: () => idle({}), surfaceState: () => idle({}) });
  // Has to be in place before `createChatMenu`, which reads `window.orvanBrowser` once, on
  // creation.
  vi.stubGlobal('orvanBrowser', { setPageTaskOwner: async () => ({ ok: true }) });
  const toThisPage = vi.fn();
  const drain = vi.fn();
  // One object behind every snapshot, so the id written during the turn is seen by later checks.
  const task = { currentTaskId: '' };
  const { startWebsiteThread } = createChatMenu({
    lifetime: idle({}),
    taskView: idle({}),
    keyboard: { toThisPage },
    askSession: { readablePageUrl: () => 'https://shop.example/' },
    stores: {
      browser: idle({ snapshot: () => ({ activeBrowserViewId: 'page' }) }),
      task: idle({ snapshot: () => task }),
      taskTabs: idle({}),
      workspace: idle({}),
      privacy: idle({}),
    },
    browser: idle({}),
    turns: idle({
      resetSession: async () => true,
      async runAgentTurn(_title: string, { onTaskCreated }: { onTaskCreated(id: string): void }) {
        // The store and the callback must get the same id: the takeover compares them and gives up
        // quietly when they differ, before the page changes owner.
        task.currentTaskId = 'new';
        onTaskCreated('new');
        return {};
      },
    }),
    browserSurface: {
      async presentNative() {
        // The start has already focused 'command'; moving the focus here imitates someone who goes
        // elsewhere while the page is being presented.
        document.getElementById('elsewhere')?.focus();
        vi.spyOn(document, 'hasFocus').mockReturnValue(isHere);
        return true;
      },
    },
    history: { saveCurrentTaskHistory: async () => ({}) },
    followUps: { drain },
  } as unknown as PageParts);

  // True means that the new task became the owner of the page, not merely that a turn ran.
  expect(await startWebsiteThread()).toBe(true);
  expect([document.activeElement?.id, toThisPage.mock.calls.length]).toEqual([focused, 0]);
  // What was asked before the chat had its page.
  expect(drain).toHaveBeenCalledWith('new');
});
