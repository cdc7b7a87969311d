import { isFocusLost } from '../../page/utilities/is-focus-lost.ts';
import type { PageParts } from '../page-parts.ts';
import type { StartScreen } from './start-screen.ts';
import { createTypingInTask } from './typing-in-task.ts';

/** Kinds of documents that go on being shown where the browser shows its pages. */
const BROWSER_DOCUMENTS = ['home', 'web', 'internal'];

/** A task without a page of its own, drawn by this page. */
export function createHistoryTaskChrome(page: PageParts, startScreen: StartScreen) {
  const { task, taskTabs, workspace, browser, privacy, view } = page.stores;
  const { goOnTyping } = createTypingInTask(page);

  function showHistoryTaskChrome(title: string, { givesWay = false } = {}): Promise<boolean> | undefined {
    const taskId = task.snapshot().currentTaskId;
    if (!taskId || (givesWay && isLeaving(taskTabs.url(taskId)))) return undefined;
    taskTabs.open(taskId, title, {
      privateSession: privacy.isCurrent(),
      spaceId: workspace.snapshot().activeSpaceId,
    });
    const address = taskTabs.url(taskId);
    const { browserSurface: surface } = page;
    // Where no page lies over this one, the task need not wait for the host, nor the keys that follow.
    if (!surface.committed?.nativePageId)
      workspace.commitSurfacePresentation({ committedTabId: address, documentKind: 'task' });
    const shown = surface.presentRenderer({ tabId: address, documentKind: 'task' }).catch(() => false);

    browser.patch({ activeBrowserViewId: null, currentBrowserUrl: taskTabs.documentUrl(taskId) });
    view.app?.classList.remove('is-internal-home', 'is-browsing', 'is-browser-assistant-open');
    startScreen.moveBack();
    workspace.setHistoryTaskChromeOpen(true);
    browser.setBrowserPanelVisible(true);
    workspace.setBrowserDocumentOwner('none', { returnSurface: 'task', tabId: address });
    page.browser.showDocument(taskTabs.addressValue(taskId), title);
    page.taskView.syncTaskPresentation();
    takeUpTyping();
    void shown.then((isShown) => isShown && takeUpTyping());
    return shown;
  }

  /** Whether a page that is not this task's own is about to be shown. */
  function isLeaving(address: string): boolean {
    const { browserSurface: surface } = page;
    return surface.isPending({ mode: 'native' }) && !surface.isPending({ tabId: address });
  }

  function closeHistoryTaskChrome(): void {
    const { historyTaskChromeOpen, selectedTabDocumentKind } = workspace.snapshot();
    if (!historyTaskChromeOpen) return;
    workspace.setHistoryTaskChromeOpen(false);
    if (!BROWSER_DOCUMENTS.includes(selectedTabDocumentKind)) browser.setBrowserPanelVisible(false);
  }

  /**
   * Gives the task's field the keyboard. Whoever typed on Home goes on typing here. Whoever has selected
   * something keeps that.
   */
  function takeUpTyping(): void {
    const isReading = document.getSelection()?.isCollapsed === false;
    if (isFocusLost(document) && !isReading) goOnTyping();
  }

  return Object.freeze({ showHistoryTaskChrome, closeHistoryTaskChrome, goOnTyping });
}
