import { membersOf, textOf } from '#shared/checks.ts';
import { isUserStoppedResult } from '#shared/tasks/stopped-result.ts';
import type { TaskExecutionCollaborators } from '../../../../contracts/tasks/task-execution-collaborators.ts';
import type { TaskExecutionController } from '../../../../contracts/tasks/task-execution-controller.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';

export type BrowserResult = Pick<
  TaskExecutionController,
  'prepareBrowserForResult' | 'openLoginForExecution' | 'openExternalAuthorizationUrl'
>;

const WEB = /^https?:\/\//i;

/** Opens the page that a result needs: where its answer came from, or where the user must sign in. */
export function createBrowserResult(page: TaskExecutionCollaborators): BrowserResult {
  const { bridge, browserNavigationActions: browser, resultFormat, taskSessionState } = page;
  const { browserPreparedExecutions, browserLinkReturnTasks } = page.browserSessionState.resources;
  const currentTaskId = () => taskSessionState.snapshot().currentTaskId;

  /** Whether the task's page stands at this address already. Loading it anew would lose what was done there. */
  function isOnOwnPage(url: string): boolean {
    const { browserSessionState: state } = page;
    const pageId = page.taskTabs.nativeIdFor(currentTaskId() ?? '');
    return state.isPageShown(pageId) && state.snapshot().currentBrowserUrl === url;
  }

  /**
   * Opens a sign-in page for the task on screen. Beside a page the task that was open last is hidden, and the way back
   * is the page's.
   */
  const openExternalAuthorizationUrl = (url: string) =>
    openSignIn(url, browser.selectedTaskOwnsSurface() ? currentTaskId() : null);

  const openSignIn = (url: string, taskId: string | null) =>
    page.browserSessionState.openingSignIn(openAuthorizationUrl(url, taskId));

  async function openAuthorizationUrl(url: string, taskId: string | null): Promise<boolean> {
    const opened = await bridge?.openAuthorizationUrl?.(url).catch(() => null);
    if (opened?.ok && opened.pageId && taskId) browserLinkReturnTasks.set(opened.pageId, taskId);
    return opened?.ok === true;
  }

  /**
   * Opens the page where the user must sign in. Not for an app: that is connected when the user asks for it, and not by
   * looking at the task.
   */
  async function openLoginForExecution(execution: TaskResult['execution'], title = ''): Promise<boolean> {
    if (resultFormat.isProviderConnectionRecovery(execution)) return false;
    const url = textOf(execution?.url);
    if (execution?.authorizationMode === 'external') {
      const opened = await bridge?.openExternalUrl?.(url).catch(() => null);
      return opened?.ok === true;
    }
    if (execution?.authorizationMode === 'browser') {
      return browser.openNewBrowserTab({
        url,
        title,
        taskContext: false,
        authentication: true,
        replaceTaskPresentation: true,
        preserveRequestedTabTitle: true,
        originatingTaskId: currentTaskId(),
      });
    }
    if (execution?.externalLogin === true && (await openSignIn(url, currentTaskId()))) return true;
    if (isOnOwnPage(url)) return true;
    return browser.openInAppBrowser(url, title, { taskContext: true, reuseExactUrl: true });
  }

  /** Opens the page that a result needs. One that fails to open takes nothing from the answer. */
  function prepareBrowserForResult(result: TaskResult): Promise<boolean> {
    return openPageOfResult(result).catch(() => false);
  }

  async function openPageOfResult(result: TaskResult): Promise<boolean> {
    const { execution, status } = result;
    const evidenceUrl = textOf(execution?.evidenceCache?.url || execution?.url);
    if (isShownByPage(result) && WEB.test(evidenceUrl)) {
      if (isOnOwnPage(evidenceUrl)) return true;
      const title = execution?.title || execution?.evidenceCache?.title || 'Task evidence';
      const taskOwnerId = currentTaskId() ?? undefined;
      return browser.openInAppBrowser(evidenceUrl, title, {
        taskContext: true,
        reuseExactUrl: true,
        taskOwnerId,
      });
    }
    const needsLogin = status === 'needs_input' && execution?.needsLogin && execution.url;
    if (!needsLogin) return false;
    const isOpen = await openLoginForExecution(execution, `${execution.loginService || 'Service'} login`);
    if (isOpen) browserPreparedExecutions.add(execution);
    return isOpen;
  }

  return Object.freeze({ prepareBrowserForResult, openLoginForExecution, openExternalAuthorizationUrl });
}

function isShownByPage(result: TaskResult): boolean {
  // It still names the page of the answer before, such as the one for signing in.
  if (isUserStoppedResult(result)) return false;
  const { status, execution } = result;
  const isBrowsed =
    execution?.action === 'sandboxed_browser_steps' || membersOf(execution?.browserHandoff).autoOpen === true;
  return status === 'completed' && execution?.ok === true && isBrowsed;
}
