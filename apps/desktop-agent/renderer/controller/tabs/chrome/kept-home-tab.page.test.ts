/*
 * Plays several starts of the window in a row against one stored preference, to show that
 * keepHomeTab carries the state of Home from one to the next. Each start builds fresh stores, so
 * whatever survives has gone through the stored text.
 */
import { expect, test, vi } from 'vitest';

import { createBrowserPageSessionState } from '../../../bundle/tabs/pages/browser-page-session.ts';
import { HOME_TAB_ID } from '../../../page/workspace/tab-document.ts';
import { WorkspaceStateStore } from '../../../page/workspace/workspace-state-store.ts';
import type { PageParts } from '../../page-parts.ts';
import { keepHomeTab } from './kept-home-tab.ts';

test('Home stays closed or minimized over a start, unless somebody has gone there', () => {
  let stored: string | null = null;
  vi.stubGlobal('OrvanPreferenceStorage', {
    getUiPreference: () => stored,
    setUiPreference: (_: string, text: string) => {
      stored = text;
    },
  });
  function start(selectedTabId = '') {
    const [browser, workspace] = [createBrowserPageSessionState(), new WorkspaceStateStore()];
    // Selected before keepHomeTab runs, because that looks at the selected tab once, while it is
    // set up.
    if (selectedTabId) workspace.selectTab(selectedTabId);
    keepHomeTab({ stores: { browser, workspace }, lifetime: { add() {} } } as unknown as PageParts);
    return browser;
  }
  const OPEN = { homeTabClosed: false, homeTabMinimized: false };
  const first = start();
  expect(first.snapshot()).toMatchObject(OPEN);
  // The patch reaches the subscription, which stores 'closed' for the next start.
  first.patch({ homeTabClosed: true });
  const second = start();
  expect(second.snapshot()).toMatchObject({ ...OPEN, homeTabClosed: true });
  second.patch({ homeTabClosed: false, homeTabMinimized: true });
  expect(start().snapshot()).toMatchObject({ ...OPEN, homeTabMinimized: true });
  // Home is on screen here, so the stored 'minimized' is not applied. The fresh state counts as
  // open and is written back at once, which is why the plain start after it finds Home open too.
  expect(start(HOME_TAB_ID).snapshot()).toMatchObject(OPEN);
  expect(start().snapshot()).toMatchObject(OPEN);
});
