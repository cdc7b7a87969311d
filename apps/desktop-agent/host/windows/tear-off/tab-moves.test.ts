import { expect, test, vi } from 'vitest';

import type { ShellWindow } from '#shell/types/index.ts';
import type { Tab } from '../../tabs/contract.ts';
import { createTabMoves } from './tab-moves.ts';

test.each([true, false])(
  'a page that is busy all the time is asked about if it was typed into: %s',
  async (typedInto) => {
    const message = vi.fn(async () => ({ button: 1 }));
    const bringToFront = vi.fn(async () => {});
    const parts = { dialogs: { message }, draggedOut: { bringToFront } };
    const moves = createTabMoves(parts as unknown as Parameters<typeof createTabMoves>[0]);
    const call = async () => {
      throw Object.assign(new Error('The page did not answer in time.'), { code: 'timeout' });
    };
    const view = { frames: [{ call }], state: { title: 'Busy' }, objectsToLeaving: async () => false };
    const tab = {
      view,
      typedInto,
      userVisible: true,
      displayTitle: 'Busy',
      displayUrl: '',
      currentUrl: 'https://site.example/',
    };
    expect(await moves.mayReload(tab as unknown as Tab)).toBe(!typedInto);
    expect(message).toHaveBeenCalledTimes(typedInto ? 1 : 0);
    // The question must not lie behind the window on which the tab was dropped.
    expect(bringToFront).toHaveBeenCalledTimes(typedInto ? 1 : 0);
  },
);

test.each([
  { dropped: 'between the tabs of another Space', x: 300, app: false, joins: ['trip'] },
  { dropped: 'there, but is an app’s', x: 300, app: true, joins: [] },
  { dropped: 'outside of any strip', x: undefined, app: false, joins: [] },
])('a tab joins a Space only when it is dropped among its tabs: $dropped', async ({ x, app, joins }) => {
  const spaces: unknown[] = [];
  const parts = {
    workspace: { contextOf: () => ({ activeSpaceId: 'trip' }) },
    events: { pushToPage: () => {} },
    tabs: {
      isLive: () => true,
      windowOf: () => undefined,
      setPageSpace: (_: string, spaceId: string) => spaces.push(spaceId),
      moveToWindow: async () => {},
      listOpenBrowserPages: () => [],
    },
  };
  const moves = createTabMoves(parts as unknown as Parameters<typeof createTabMoves>[0]);
  const tab = {
    id: 'tab',
    currentUrl: 'https://site.example/',
    savedAppLaunch: app,
    view: { on: () => () => {} },
  };
  const window = { state: { closed: false, contentBounds: { x: 100 } } };
  expect(await moves.moveInto(tab as unknown as Tab, window as unknown as ShellWindow, x)).toBe(true);
  expect(spaces).toEqual(joins);
});
