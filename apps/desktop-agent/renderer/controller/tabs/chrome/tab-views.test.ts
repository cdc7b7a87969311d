/*
 * Checks the strip's tabs against small stores: which icon addresses a tab gets, when a task's tab
 * is listed and which title a page bears. The task tabs and the workspace are real stores, while
 * browser and task are plain snapshots with a few fields, hence the casts. Fields left out read as
 * undefined.
 */
import { expect, test } from 'vitest';
import { TaskTabs } from '../../../page/workspace/task-tabs.ts';
import { WorkspaceStateStore } from '../../../page/workspace/workspace-state-store.ts';
import { buildTabViews, tabIcons } from './tab-views.ts';

test('only the site itself is asked for the icon of a tab, and nobody for that of a local file or a private tab', () => {
  // Finding icons never calls needsAnswer, so it can be left out. The stub echoes the domain,
  // which shows whether it was asked and for what.
  const sources = {
    savedAppIconUrl: ({ domain }: { domain: string }) => `own ${domain}`,
  } as Parameters<typeof tabIcons>[0];
  const none = { iconUrl: '', fallbackIconUrl: '', secondaryFallbackIconUrl: '' };
  expect(tabIcons(sources, { url: 'file:///home/me/My%20taxes.html' })).toEqual(none);
  expect(tabIcons(sources, { url: 'https://a.example/', incognito: true })).toEqual(none);
  expect(tabIcons(sources, { url: 'https://a.example/' })).toEqual({
    ...none,
    fallbackIconUrl: 'own a.example',
  });
});

test.each([
  ['web', 'page', []],
  ['home', '', []],
  ['internal', 'orvanta://preferences', []],
  ['task', 'Trip', ['Trip']],
  // It could not be restored, and its tab says so.
  ['internal', 'Trip', ['Trip']],
] as const)('a task of another Space has a tab only while it is shown: %s %s', (kind, selected, titles) => {
  const tabs = new TaskTabs();
  tabs.open('Trip', 'Trip', { spaceId: 'personal' });
  const workspace = new WorkspaceStateStore();
  // In the last row the selection must map back to the current task: only then does an internal
  // page count as shown in the task's own tab.
  const selectedTabId = selected === 'Trip' ? tabs.url(selected) : selected;
  // The task belongs to 'personal' while 'work' is active, so it is listed only as the shown task.
  // Kinds 'web' and 'home' put it behind the page.
  workspace.update({ activeSpaceId: 'work', selectedTabId, selectedTabDocumentKind: kind });
  const browser = { snapshot: () => ({ openBrowserPageState: [], browserTabOrder: [] }) };
  const task = { snapshot: () => ({ currentTaskId: 'Trip' }) };
  const stores = { taskTabs: tabs, workspace, browser, task } as unknown as Parameters<
    typeof buildTabViews
  >[0];
  const sources = { savedAppIconUrl: () => '', needsAnswer: () => false };
  expect(buildTabViews(stores, sources, { hasHome: false }).map(({ title }) => title)).toEqual(titles);
});

test.each([
  ['https://b.example/', 'b.example'],
  ['', 'Notes authorization'],
])('a tab is called by the address that could not be opened in it, if there was one: "%s"', (url, title) => {
  const page = { id: 'page', spaceId: 'work', url: 'https://a.example/', title: 'Notes authorization' };
  // The failed address replaces the title only if it is not empty and differs from the page's own.
  // With '' the page keeps 'Notes authorization'.
  const browserLoadFailure = { kind: 'error', id: 'page', url };
  const browser = {
    snapshot: () => ({ openBrowserPageState: [page], browserTabOrder: [], browserLoadFailure }),
    resources: { browserTabTitleOverrides: new Map() },
  };
  const task = { snapshot: () => ({ currentTaskId: '' }) };
  const workspace = new WorkspaceStateStore();
  workspace.update({ activeSpaceId: 'work' });
  const stores = { taskTabs: new TaskTabs(), workspace, browser, task };
  const sources = { savedAppIconUrl: () => '', needsAnswer: () => false };
  const views = buildTabViews(stores as unknown as Parameters<typeof buildTabViews>[0], sources, {
    hasHome: false,
  });
  expect(views.map((view) => view.title)).toEqual([title]);
});
