import type { TaskInputInteraction } from '../../../contracts/tasks/answers/task-input.ts';
import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';

/** The way in which anything on the page asks the user of a task: `page.taskQuestions.open(options)`. */
export function createTaskQuestions(page: PageParts): TaskInputInteraction {
  const { task, taskTabs, view, browser, workspace } = page.stores;
  const question = feature('taskInput');
  question.bindTaskSessions((taskId) => taskTabs.session(taskId));

  const isBesideOwnPage = (taskId: string) =>
    workspace.presentation().taskOwnsBrowserDocument &&
    browser.isBrowserPanelVisible() &&
    taskTabs.ownerOfNative(browser.snapshot().activeBrowserViewId) === taskId;

  return feature('taskInputInteraction').create({
    question,
    ownership: {
      capture: () => page.taskLifecycle.captureTaskInteraction(),
      isCurrent: (owner) => page.taskLifecycle.isTaskInteractionCurrent(owner),
      isVisible: (owner) => page.taskLifecycle.isCurrentTaskInteraction(owner),
    },
    task: {
      currentId: () => task.snapshot().currentTaskId,
      currentExecution: () => task.snapshot().currentExecution,
      session: (taskId) => taskTabs.session(taskId),
    },
    transcript: page.conversation,
    outputFor: (taskId) => page.outputs.capture(taskId),
    presentation: {
      showConversation(taskId) {
        if (isBesideOwnPage(taskId)) return;
        void page.taskView.showHistoryTaskChrome(view.taskTitle?.textContent || 'Task', { givesWay: true });
      },
      isAgentConversation: () => task.snapshot().agentConversation,
      setTaskState: (text) => page.taskView.setTaskState(text),
      setStatus(text) {
        view.statusEl.textContent = text;
      },
      setConnectionFormVisible(isVisible) {
        view.app?.classList.toggle('is-mcp-connection-form', isVisible);
        page.taskView.syncTaskPresentation();
      },
      setAgentInputPending(agentInputPending) {
        if (task.snapshot().currentTaskId) page.taskView.setTaskPresentation({ agentInputPending });
        else view.app?.classList.toggle('is-agent-input-pending', agentInputPending);
      },
      inviteReply(placeholder) {
        window.OrvanRenderer.surfaceState('taskComposer').patch('command', { placeholder });
        document.getElementById('command')?.focus();
        page.taskView.resizeFollowupComposer();
      },
    },
    savePending: (taskId, asked) => page.history.savePendingTaskInteraction(taskId, asked),
    publish: (taskId, asked, options) =>
      window.orvanBrowser?.publishTaskInteraction?.(taskId, asked, options),
  });
}
