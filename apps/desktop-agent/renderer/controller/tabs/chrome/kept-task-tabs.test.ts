/*
 * Follows task tabs through two starts of the window that share one stored text. The first start
 * saves its strip, the second restores it, takes over the list of a neighbouring window and
 * finally has its history cleared. The steps build on each other: each one needs the stored text
 * and the tabs that the steps before it left behind.
 */
import { expect, test, vi } from 'vitest';

import { GENERAL_SPACE_KEY } from '#shared/home/contract.ts';
import type { KeptTask } from '#shared/tabs/kept-tasks.ts';
import type { BrowserTabView } from '../../../contracts/tabs/chrome/tab-strip.ts';
import { HOME_TAB_ID } from '../../../page/workspace/tab-document.ts';
import { TaskTabs } from '../../../page/workspace/task-tabs.ts';
import { WorkspaceStateStore } from '../../../page/workspace/workspace-state-store.ts';
import type { PageParts } from '../../page-parts.ts';
import { createKeptTaskTabs } from './kept-task-tabs.ts';

test('open tasks are listed again after a start, but nothing of those that are private, deleted or never saved', () => {
  let stored = '';
  let starts = 0;
  let clearHistory = () => {};
  const takeLeft = vi.fn();
  const onCleared = (listener: () => void) => {
    clearHistory = listener;
  };
  function start() {
    // Stubbed before createKeptTaskTabs is called, since that takes the storage functions from
    // window right away.
    vi.stubGlobal('window', {
      OrvanRenderer: { getFeature: () => ({ onCleared }) },
      OrvanPreferenceStorage: {
        getUiPreference: () => stored,
        setUiPreference(_: string, text: string) {
          stored = text;
        },
      },
    });
    const tabs = new TaskTabs();
    const workspace = new WorkspaceStateStore();
    const unsentText = { isUnheardOf: (taskId: string) => taskId === 'on its way', takeLeft };
    const page = { stores: { taskTabs: tabs, workspace }, unsentText } as unknown as PageParts;
    const kept = createKeptTaskTabs(page, () => {});
    // The key is new for each start, so the list of 'start 1' comes to 'start 2' through takesAll.
    // The one under 'beside' is named as another window's and stays where it is.
    kept.restore({ ownKey: `start ${++starts}`, takesAll: true, otherWindows: ['beside'] });
    return {
      tabs,
      workspace,
      remember: (strip: readonly object[] = []) => kept.remember(strip as readonly BrowserTabView[]),
      ownTaskFor: kept.ownTaskFor,
      takeOver: kept.takeOver,
      order: (spaceId: string | null, pageIds = ['web', 'last'], ...added: [(readonly KeptTask[])?]) =>
        kept.putAmong(pageIds, spaceId, ...added),
      titles: () => tabs.pages().map(({ title }) => title),
    };
  }

  const first = start();
  for (const [id, privateSession] of [
    ['Trip', false],
    ['Secret', true],
    ['on its way', false],
  ] as const) {
    first.tabs.open(id, id, { privateSession });
    first.tabs.setSnapshot(id, { revision: 1 });
  }
  first.workspace.selectTab(first.tabs.url('Trip'), GENERAL_SPACE_KEY);
  // Home is not counted among the places, so Trip gets place 1, after 'web' and before 'last'.
  first.remember([{ id: HOME_TAB_ID }, { id: 'web' }, { taskId: 'Trip' }, { id: 'last' }]);
  expect(stored).not.toContain('Secret');
  // Without the runtime it would be a tab that leads to nothing.
  expect(stored).not.toContain('on its way');
  // On the way to another Space it still stands in the strip, behind the tabs of that one.
  first.workspace.activateSpace('other');
  // Trip's own Space is not the active one now, so it keeps its place 1 behind 'web'. Read from
  // this strip it would get place 2 behind 'too'.
  first.remember([{ id: 'there' }, { id: 'too' }, { taskId: 'Trip' }]);

  // Another window comes back by itself, with the task that was on screen last.
  const [task] = Object.values<object[]>(JSON.parse(stored))[0] ?? [];
  const beside = { ...task, id: 'Tide', title: 'Tide' };
  stored = JSON.stringify({ ...JSON.parse(stored), beside: [beside] });

  const second = start();
  // Tide belongs to the window beside, so the answer falls back to Trip, which was on screen at
  // the end. Trip is in no other window's list and is answered as it is.
  expect([second.ownTaskFor('Tide'), second.ownTaskFor('Trip')]).toEqual(['Trip', 'Trip']);
  expect(JSON.parse(stored)).toMatchObject({ beside: [beside] });
  expect(second.titles()).toEqual(['Trip']);
  expect(second.order(null)).toEqual(['web', second.tabs.url('Trip'), 'last']);
  expect(second.order('other')).toEqual(['web', 'last']);
  // Tabs of a window that is not back yet may stand before it.
  expect(second.order(null, ['theirs', 'web', 'last'])).toEqual([
    'theirs',
    'web',
    second.tabs.url('Trip'),
    'last',
  ]);
  expect(second.workspace.rememberedTab(GENERAL_SPACE_KEY)).toBe(second.tabs.url('Trip'));
  second.tabs.open('Letter', 'Letter', {});
  second.tabs.setSnapshot('Letter', { revision: 1 });
  // Restoring has called takeLeft already, and only the calls from here on should count.
  takeLeft.mockClear();
  // What was written to it in a window that is gone comes along, once it counts as this window's.
  takeLeft.mockImplementation(() => expect(stored).toContain('Letter'));
  second.remember();
  // Nothing has changed since the call before, so it returns early and takeLeft is not called
  // again.
  second.remember();
  expect(takeLeft).toHaveBeenCalledOnce();
  // The expectation inside the mock must go as well: clearing the history empties the stored text
  // before it calls takeLeft, and 'Letter' would be missing there.
  takeLeft.mockReset();

  // The window beside has closed, and leaves its tasks to this one.
  const taken = second.takeOver('beside');
  const tide = second.tabs.url('Tide');
  // Tide was copied from Trip and looks for the same neighbours. Here it goes behind 'web';
  // without 'web', in the next line, it goes in front of 'last'.
  expect(second.order(null, ['mine', 'web', 'last'], taken)).toEqual(['mine', 'web', tide, 'last']);
  expect(second.order(null, ['mine', 'last'], taken)).toEqual(['mine', tide, 'last']);
  second.remember();
  expect(second.titles()).toEqual(['Trip', 'Letter', 'Tide']);
  expect(Object.values(JSON.parse(stored))).toEqual([
    ['Trip', 'Letter', 'Tide'].map((id) => expect.objectContaining({ id })),
  ]);
  clearHistory();
  second.remember();
  // Trip and Tide have no snapshot and are closed. Letter has one, so its tab stays open, but at
  // revision 1 it counts as deleted and is not stored.
  expect([second.titles(), stored]).toEqual([['Letter'], '{}']);
  // A revision other than the one noted at the clearing means that the task was saved anew, so it
  // is kept again.
  second.tabs.setSnapshot('Letter', { revision: 2 });
  second.remember();
  expect(stored).toContain('Letter');
});
