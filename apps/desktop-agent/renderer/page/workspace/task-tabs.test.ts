/*
 * Exercises the collection of task tabs through its public methods, with no host behind it. The
 * tests cover reading task ids from addresses, what survives when a task is opened again, and how
 * pages change hands between tasks. Lists of host pages are passed in as plain arrays, in an order
 * that imitates late or outdated news.
 */
import { expect, it, vi } from 'vitest';
import { TaskTabs } from './task-tabs.ts';

// An id with a slash survives the way through url and back, while an unescaped slash in an address
// makes it no task address.
it('reads a task from its address alone', () => {
  const tabs = new TaskTabs({
    parseAgentDocumentUrl: (url) => (url.startsWith('orvanta://agents/') ? { taskId: 'of-agent' } : null),
  });
  expect(tabs.taskId(tabs.url('a/b'))).toBe('a/b');
  expect(tabs.taskId('orvanta://tasks/abc/')).toBe('abc');
  expect(tabs.taskId('orvanta://agents/one?task=of-agent')).toBe('of-agent');
  for (const other of [
    'orvanta://tasks/abc?x=1',
    'orvanta://tasks/a/b',
    'https://tasks/abc',
    'orvanta://tasks/%',
    '',
  ])
    expect(tabs.taskId(other)).toBe('');
});

// A null space is a value and replaces "work"; options left out keep what was known. The record is
// new, but the session object is shared.
it('keeps what a tab was told when its task is opened again', () => {
  const tabs = new TaskTabs();
  const first = tabs.open('task', 'Plan', { privateSession: true, spaceId: 'work', chatOpen: false });
  const again = tabs.open('task', '', { spaceId: null });
  expect(again).toMatchObject({ title: 'Task', incognito: true, spaceId: null, chatOpen: false });
  expect(again?.session).toBe(first?.session);
  expect(again).not.toBe(first);
});

// The third call changes only the address, so ownership is reported twice. siteUrl stays at the
// first address that tab "b" was given.
it('moves a page from one task to another, and says so once', () => {
  const onOwnershipChange = vi.fn();
  const tabs = new TaskTabs({ onOwnershipChange });
  tabs.open('a');
  tabs.open('b');
  tabs.bindBrowserContext('a', 'page', 'https://one.example/');
  tabs.bindBrowserContext('b', 'page', 'https://two.example/');
  tabs.bindBrowserContext('b', 'page', 'https://two.example/next');
  expect(onOwnershipChange.mock.calls.map(([change]) => change.taskId)).toEqual(['a', 'b']);
  expect(tabs.nativeIdFor('a')).toBe('');
  expect(tabs.get('b')?.browserContext).toMatchObject({
    url: 'https://two.example/next',
    siteUrl: 'https://two.example/',
  });

  tabs.close('b');
  expect(tabs.ownerOfNative('page')).toBe('');
});

it('rebuilds the tabs from the pages of the host, but believes no list older than a transfer', () => {
  const tabs = new TaskTabs();
  const page = { id: 'page', url: 'https://site.example/', title: 'Site', taskOwnerId: 'old' };
  tabs.reconcileNativePages([page]);
  expect(tabs.get('old')).toMatchObject({
    title: 'Site',
    nativeId: 'page',
    browserContext: { url: page.url },
  });

  tabs.open('new');
  tabs.beginNativeOwnershipTransfer('page');
  tabs.bindBrowserContext('new', 'page');
  tabs.reconcileNativePages([page]);
  tabs.endNativeOwnershipTransfer('page', 'new');
  // The transfer is over, but "new" was confirmed, so the list naming "old" is still refused.
  tabs.reconcileNativePages([page]);
  expect(tabs.ownerOfNative('page')).toBe('new');

  // An empty list forgets the page along with its confirmation, which is why the same list is
  // believed afterwards.
  tabs.reconcileNativePages([]);
  expect(tabs.nativeIdFor('new')).toBe('');
  tabs.reconcileNativePages([page]);
  expect(tabs.ownerOfNative('page')).toBe('old');
});

it('lets a tab go with the page that brought it, unless somebody has opened its task', () => {
  const tabs = new TaskTabs();
  tabs.reconcileNativePages([
    { id: 'theirs', url: 'https://one.example/', title: 'One', taskOwnerId: 'of another window' },
    { id: 'ours', url: 'https://two.example/', title: 'Two', taskOwnerId: 'opened' },
  ]);
  // Opening the task clears the mark that its tab came with a page, so only the other tab goes.
  tabs.open('opened');
  tabs.reconcileNativePages([]);
  expect(tabs.pages().map(({ taskId }) => taskId)).toEqual(['opened']);
});
