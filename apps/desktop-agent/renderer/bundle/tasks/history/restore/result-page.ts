import { membersOf, textOf } from '#shared/checks.ts';
import { executionBrowserEvidenceUrl } from '#shared/tasks/evidence-url.ts';
import type {
  ResultPageOptions,
  TaskRestorePage,
} from '../../../../contracts/tasks/conversation/task-history-restore.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { normalizedHttpUrl } from '../../../../page/utilities/url-utils.ts';
import { isAppSignIn } from '../../../../page/workspace/sign-in-pages.ts';

const WEB = /^https?:\/\//i;

/** Opens again the page that belongs to a restored result: the task's own, the one to act on, or its proof. */
export function createResultPage({ stores, browser, turns }: TaskRestorePage) {
  const { task, taskTabs } = stores;
  const currentTaskId = () => task.snapshot().currentTaskId;

  /** Where the task's page is now: the step that was last under way may have led it on. */
  function addressOfOwnPage(): string {
    const open = stores.browser.snapshot().openBrowserPageState;
    const own = taskTabs.restorableNativePage(currentTaskId() ?? '', open);
    return normalizedHttpUrl(own?.url);
  }

  async function openTaskPage(url: string, instantTabSwitch?: boolean): Promise<unknown> {
    const taskId = currentTaskId();
    const opened = await browser.openShortcutUrl(url, {
      taskContext: true,
      forceTaskChatOpen: true,
      reuseExactUrl: true,
      taskOwnerId: taskId ?? undefined,
      instantTabSwitch,
    });
    const pageId = stores.browser.snapshot().activeBrowserViewId;
    // By now the user may look at another task, and at its page.
    if (opened && taskId && pageId && taskId === currentTaskId())
      taskTabs.bindBrowserContext(taskId, pageId, url);
    return opened;
  }

  return async function restoreBrowserForTaskResult(
    { execution, status, pendingTask }: TaskResult,
    { pageContext, reopenEvidence, instantTabSwitch }: ResultPageOptions = {},
  ): Promise<unknown> {
    if (execution?.oauthRestartRequired === true) return undefined;
    const taskUrl = pageContext?.kind === 'task' ? normalizedHttpUrl(pageContext.url) : '';
    if (taskUrl) return openTaskPage(addressOfOwnPage() || taskUrl, instantTabSwitch);

    // Its address serves one sign-in, which may be over while the task goes on.
    if (isAppSignIn(execution)) return undefined;
    const url = textOf(execution?.url);
    if (status === 'needs_input' && execution?.needsLogin && url) {
      return turns.openLoginForExecution(execution, `${execution.loginService || 'Service'} login`);
    }
    if (status === 'needs_input' && execution?.reason === 'permission_required' && url) {
      return browser.openInAppBrowser(url, execution.title || 'Review prepared action', {
        taskContext: true,
      });
    }
    const isTeaching = execution?.reason === 'workflow_recording_required';
    if (status === 'needs_input' && isTeaching && pendingTask?.action === 'user_steps') {
      // The website to be shown may stand there already.
      const ownUrl = addressOfOwnPage();
      if (ownUrl && !(await openTaskPage(ownUrl, instantTabSwitch))) return undefined;
      const preserveCurrentPage = ownUrl !== '' || execution.preserveCurrentPage === true;
      return browser.openWorkflowTeachingBrowser({ preserveCurrentPage });
    }
    // The address of a sign-in proves nothing.
    if (execution?.needsLogin) return undefined;
    const evidenceUrl = executionBrowserEvidenceUrl(execution);
    if (reopenEvidence !== true || !WEB.test(evidenceUrl)) return undefined;
    // A task whose work was interrupted has noted no page, and the person may have gone on in the one beside it.
    const ownUrl = addressOfOwnPage();
    if (ownUrl) return openTaskPage(ownUrl, instantTabSwitch);
    const title = execution?.title || textOf(membersOf(execution?.evidenceCache).title) || 'Task evidence';
    return browser.openInAppBrowser(evidenceUrl, title, { taskContext: true, reuseExactUrl: true });
  };
}
