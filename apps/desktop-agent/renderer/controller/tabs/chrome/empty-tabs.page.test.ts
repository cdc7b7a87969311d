/*
 * Runs replaceEmptyTabs against real browser, workspace and task stores, with a fake host bridge
 * on window and stubs for the rest of the page. Each test puts the blank tab on screen, then
 * drives the two ways in which it can close: another tab committed to the workspace, or the
 * documentOpened handler called by hand. What counts is whether and when the host's closePage is
 * reached.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { PageListEntry } from '#shared/tabs/pages.ts';
import { createBrowserPageSessionState } from '../../../bundle/tabs/pages/browser-page-session.ts';
import { TaskTabs } from '../../../page/workspace/task-tabs.ts';
import { WorkspaceStateStore } from '../../../page/workspace/workspace-state-store.ts';
import type { PageParts } from '../../page-parts.ts';
import { replaceEmptyTabs } from './empty-tabs.ts';

/** The window's page with an empty tab on screen, and the way to tell it that a document has opened from there. */
function showEmptyTab(closePage: (id: string) => Promise<object>) {
  Reflect.set(window, 'orvanBrowser', { closePage });
  // The bridge is a global, so it has to go after each test, or the next one would find the
  // closePage of this one.
  onTestFinished(() => void Reflect.deleteProperty(window, 'orvanBrowser'));
  const [browser, workspace] = [createBrowserPageSessionState(), new WorkspaceStateStore()];
  browser.patch({ openBrowserPageState: [{ id: 'empty', url: 'about:blank' } as PageListEntry] });
  const on = vi.fn<(happening: string, hear: (leftId: string) => void) => void>();
  const writtenBeside = new Set<string>();
  const page = {
    askSession: { isWrittenBeside: (id: string) => writtenBeside.has(id) },
    stores: { browser, workspace, taskTabs: new TaskTabs() },
    browser: { renderOpenBrowserPages: () => {} },
    browserEvents: { on },
    lifetime: { add: () => {} },
  };
  replaceEmptyTabs(page as unknown as PageParts);
  // This has to follow replaceEmptyTabs: its subscription must already be there to hear the commit
  // and note 'empty' as the tab that may be replaced.
  workspace.commitSurfacePresentation({ committedTabId: 'empty', documentKind: 'home' });
  // Picks the handler that replaceEmptyTabs registered and calls it with the id of the tab that
  // was left, as the real event would.
  const openDocument = () =>
    on.mock.calls.find(([happening]) => happening === 'documentOpened')?.[1]('empty');
  return { workspace, resources: browser.resources, writtenBeside, openDocument };
}

test('an empty tab that a task replaces is none that could be shown again, also while the host still closes it', async () => {
  const { promise, resolve } = Promise.withResolvers<object>();
  const { workspace, resources } = showEmptyTab(() => promise);
  workspace.commitSurfacePresentation({ committedTabId: 'orvanta://tasks/one', documentKind: 'task' });
  const { closingBrowserTabIds: closing } = resources;
  // No await is needed before this: the id is added before the first wait on the host, whose
  // promise is still open here.
  expect([...closing]).toEqual(['empty']);
  resolve({ ok: true, pages: [] });
  await expect.poll(() => closing.size).toBe(0);
});

test('an empty tab stays while something is written in its address box or beside it, or a page was asked for', () => {
  const closePage = vi.fn(async () => ({}));
  const { workspace, resources, writtenBeside, openDocument } = showEmptyTab(closePage);
  resources.typedAddresses.set('empty', 'half a search');
  openDocument();
  // This uses up the path through the workspace: the noted id is cleared even though the tab
  // stays. The later steps therefore go through openDocument.
  workspace.commitSurfacePresentation({ committedTabId: 'orvanta://tasks/one', documentKind: 'task' });
  expect(closePage).not.toHaveBeenCalled();

  resources.typedAddresses.delete('empty');
  writtenBeside.add('empty');
  openDocument();
  expect(closePage).not.toHaveBeenCalled();

  writtenBeside.delete('empty');
  resources.addressedTabIds.add('empty');
  openDocument();
  expect(closePage).not.toHaveBeenCalled();

  resources.addressedTabIds.delete('empty');
  openDocument();
  // With all three reasons gone, the same call closes the tab. Exactly once also shows that none
  // of the earlier attempts was merely delayed.
  expect(closePage).toHaveBeenCalledExactlyOnceWith('empty');
});
