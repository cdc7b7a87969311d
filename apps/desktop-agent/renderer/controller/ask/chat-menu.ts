// "New chat" and the menu beside it, in the Ask panel and in the header of a task that has a page.

import { isWebUrl } from '#shared/tabs/addresses.ts';
import type { DomainThreadHandlers } from '../../contracts/ask/domain-threads.ts';
import { HOME_ADDRESS } from '../../page/workspace/tab-document.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { hasPendingTurn, WEBSITE_QUESTION } from '../tasks/contract.ts';

export type ChatMenu = ReturnType<typeof createChatMenu>;

export function createChatMenu(page: PageParts) {
  const { askSession: session, lifetime } = page;
  const { browser, task, taskTabs, workspace, privacy } = page.stores;
  const startWebsiteThread = createWebsiteThread(page);
  const isOfTask = () => page.browser.taskOwnsBrowserDocument();
  const url = () => browser.snapshot().currentBrowserUrl;
  let wasOfTask = false;

  const handlers: DomainThreadHandlers = {
    onNewThread: () => (isOfTask() ? startWebsiteThread() : startNewThread()),
    onOpenSavedThread: (id) => page.browser.openTaskDocument(id, { forceHistoryRestore: true }),
    onConnect: (method) => feature('domainMcp').openSetup(url(), method),
    onAppearance: () => page.documents.enterInternalPreferencesBrowser('appearance'),
    onFeedback: (id) => page.settings.giveTaskFeedback(id),
  };

  function startNewThread(): void {
    if (!session.viewId() || session.thread().task?.status === 'working') return;
    // A chat that is still being opened must not take the place of the new one.
    task.patch({ taskRestoreEpoch: task.snapshot().taskRestoreEpoch + 1 });
    session.restoreBrowserAssistantThread(browser.snapshot().activeBrowserViewId, {
      fresh: true,
      forceOpen: true,
    });
    page.pageChat.focusComposer();
  }

  function render(): void {
    const ofTask = isOfTask();
    if (!ofTask && !wasOfTask && !page.askPanel.isShown()) return;
    wasOfTask = ofTask;
    const { currentTaskId } = task.snapshot();
    const thread = session.thread();
    const state = ofTask
      ? {
          activeId: currentTaskId ?? '',
          busy: hasPendingTurn(page, currentTaskId),
          incognito: privacy.isCurrent(),
        }
      : {
          activeId: thread.threadId,
          busy: thread.task?.status === 'working',
          incognito: session.isPrivate(),
        };
    const isHome = workspace.snapshot().selectedTabDocumentKind === 'home';
    const canConnect = isWebUrl(url()) && feature('domainMcp').contextKey() !== undefined;
    feature('domainThreads').render(
      { ...state, url: isHome ? HOME_ADDRESS : url(), isOfTask: ofTask, canConnect },
      handlers,
    );
  }

  for (const store of [browser, task, workspace]) lifetime.add(store.subscribe(render));
  lifetime.add(taskTabs.subscribeSnapshots(render));
  lifetime.add(
    window.OrvanRenderer.surfaceState('browserAssistantPanel').on(
      'browser-assistant-start-recording',
      'click',
      () => page.browser.startWorkflowRecordingFromCurrentPage(),
    ),
  );
  return Object.freeze({ render, startWebsiteThread });
}

/** Gives what begins a new task about the page that a task shows, and hands the page over to it. */
function createWebsiteThread(page: PageParts): () => Promise<boolean> {
  const { browser, task, taskTabs } = page.stores;
  const host = window.orvanBrowser;
  let isStarting = false;

  /** Gives what went wrong, in words for the user. */
  async function takeOver(
    viewId: string,
    url: string,
    owner: { taskId?: string },
  ): Promise<string | undefined> {
    let taskId = '';
    const isCurrent = () =>
      browser.snapshot().activeBrowserViewId === viewId && task.snapshot().currentTaskId === taskId;
    if (!(await page.turns.resetSession({ skipBrowserClose: true }))) return undefined;
    if (browser.snapshot().activeBrowserViewId !== viewId) return undefined;
    const result = await page.turns.runAgentTurn(WEBSITE_QUESTION.title, {
      displayMessage: WEBSITE_QUESTION.title,
      suppressInitialUserMessage: true,
      preserveBrowser: true,
      activePageContext: true,
      onTaskCreated(id) {
        taskId = id;
      },
      execute: () => WEBSITE_QUESTION.result,
    });
    if (!result || !isCurrent()) return undefined;

    taskTabs.bindBrowserContext(taskId, viewId, url);
    if (!(await host?.setPageTaskOwner?.(viewId, taskId))?.ok)
      return 'New chat could not take over this page. Try again.';
    owner.taskId = taskId;
    if (!isCurrent()) return undefined;
    const shown = await page.browserSurface.presentNative(viewId, {
      tabId: taskTabs.url(taskId),
      documentKind: 'task',
      focus: false,
    });
    if (!shown) throw new Error('The page was not presented.');
    taskTabs.endNativeOwnershipTransfer(viewId, taskId);
    await page.browser.refreshOpenBrowserPages();
    const isSaved = isCurrent() && (await page.history.saveCurrentTaskHistory(result)) !== null;
    if (!isCurrent()) return undefined;

    window.OrvanRenderer.surfaceState('taskComposer').patch('command', {
      placeholder: WEBSITE_QUESTION.placeholder,
    });
    page.taskView.resizeFollowupComposer();
    // Whoever has begun to work in the page meanwhile goes on there.
    if (document.hasFocus()) document.getElementById('command')?.focus();
    return isSaved
      ? undefined
      : 'New chat started, but its page or history could not refresh. Reopen this tab to retry.';
  }

  return async () => {
    const viewId = browser.snapshot().activeBrowserViewId;
    const url = page.askSession.readablePageUrl();
    if (isStarting || !viewId || !isWebUrl(url) || taskTabs.nativeOwnershipTransferPending(viewId))
      return false;
    // The task that was shown last works on in its own tab.
    const shownTask = page.browser.taskOwnsBrowserDocument() ? task.snapshot().currentTaskId : null;
    if (hasPendingTurn(page, taskTabs.ownerOfNative(viewId) || shownTask)) return false;

    isStarting = true;
    const owner: { taskId?: string } = {};
    taskTabs.beginNativeOwnershipTransfer(viewId);
    // Whoever types on at once writes to the new chat, not to the button.
    document.getElementById('command')?.focus({ preventScroll: true });
    const trouble = await takeOver(viewId, url, owner).catch(() =>
      owner.taskId
        ? 'New chat started, but its view could not refresh. Reopen this tab to retry.'
        : 'New chat could not start. Try again.',
    );
    if (trouble && browser.snapshot().activeBrowserViewId === viewId) feature('toast').show(trouble);
    if (taskTabs.nativeOwnershipTransferPending(viewId))
      taskTabs.endNativeOwnershipTransfer(viewId, owner.taskId);
    isStarting = false;
    // What was asked meanwhile is about the page, which the chat has only now.
    if (owner.taskId) page.followUps.drain(owner.taskId);
    // The host still knows the page as the former task's.
    if (!owner.taskId) await page.browser.refreshOpenBrowserPages();
    return owner.taskId !== undefined;
  };
}
