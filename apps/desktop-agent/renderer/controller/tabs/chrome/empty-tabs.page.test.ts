import { expect, onTestFinished, test } from 'vitest';
import type { PageListEntry } from '#shared/tabs/pages.ts';
import { createBrowserPageSessionState } from '../../../bundle/tabs/pages/browser-page-session.ts';
import { TaskTabs } from '../../../page/workspace/task-tabs.ts';
import { WorkspaceStateStore } from '../../../page/workspace/workspace-state-store.ts';
import type { PageParts } from '../../page-parts.ts';
import { replaceEmptyTabs } from './empty-tabs.ts';

test('an empty tab that a task replaces is none that could be shown again, also while the host still closes it', async () => {
  const { promise, resolve } = Promise.withResolvers<object>();
  Reflect.set(window, 'orvanBrowser', { closePage: () => promise });
  onTestFinished(() => void Reflect.deleteProperty(window, 'orvanBrowser'));
  const [browser, workspace] = [createBrowserPageSessionState(), new WorkspaceStateStore()];
  browser.patch({ openBrowserPageState: [{ id: 'empty', url: 'about:blank' } as PageListEntry] });
  const page = {
    stores: { browser, workspace, tabs: new TaskTabs() },
    browser: { renderOpenBrowserPages: () => {} },
    browserEvents: { on: () => {} },
    lifetime: { add: () => {} },
  };
  replaceEmptyTabs(page as unknown as PageParts);

  workspace.commitSurfacePresentation({ committedTabId: 'empty', documentKind: 'home' });
  workspace.commitSurfacePresentation({ committedTabId: 'orvanta://tasks/one', documentKind: 'task' });
  const { closingBrowserTabIds: closing } = browser.resources;
  expect([...closing]).toEqual(['empty']);
  resolve({ ok: true, pages: [] });
  await expect.poll(() => closing.size).toBe(0);
});
