import { membersOf } from '#shared/checks.ts';
import type { TaskInteractions } from '../../contracts/tasks/conversation/task-interaction.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** What tasks ask of the user in this page, and what was answered to it in another window. */
export function createPageInteractions(page: PageParts): TaskInteractions {
  const { task, taskTabs, view } = page.stores;
  const { orvanBrowser: host } = window;
  const interactions = feature('taskInteractionController').init({
    getCurrentTaskId: () => task.snapshot().currentTaskId,
    getTaskTabs: () => taskTabs,
    getApp: () => view.app,
    getStatusEl: () => view.statusEl,
    setTaskState: (text, className) => page.taskView.setTaskState(text, className),
    syncTaskInputPresentation: () => page.taskView.syncTaskInputPresentation(),
    publishTaskInteraction: host?.publishTaskInteraction,
    submitTaskInteraction: host?.submitTaskInteraction,
    closeInlineJiraSetup: (taskId) => page.inlineJira.closeInlineJiraSetup(taskId),
  });
  const stopListening = host?.onTaskInteractionSubmit?.(({ taskId, result }) => {
    if (feature('taskInput').submitResult(result, taskId))
      void host.publishTaskInteraction?.(taskId, null).catch(() => null);
    else if (!page.inlineJira.submitTransferred(result, taskId))
      interactions.answerPublishedApproval(taskId, membersOf(result));
  });
  if (stopListening) page.lifetime.add(stopListening);
  return interactions;
}
