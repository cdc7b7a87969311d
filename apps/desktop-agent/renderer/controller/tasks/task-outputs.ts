import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** Lets work of a task go on writing into it after the user has turned to another. */
export function createTaskOutputs(page: PageParts) {
  const { task, taskTabs, workspace, privacy } = page.stores;
  const { conversation, history } = page;

  return feature('taskOutput').init({
    task: {
      getTaskTabs: () => taskTabs,
      getCurrentId: () => task.snapshot().currentTaskId,
      captureInteraction: page.taskLifecycle.captureTaskInteraction,
      isInteractionCurrent: page.taskLifecycle.isTaskInteractionCurrent,
      isPrivate: privacy.isTaskPrivate,
      isProjected: () =>
        workspace.snapshot().selectedTabDocumentKind === 'task' ||
        workspace.presentation().taskOwnsBrowserDocument,
    },
    conversation: {
      appendVisible: conversation.appendMessage,
      snapshot: conversation.currentConversationSnapshot,
    },
    persistence: {
      save: history.saveTaskHistory,
      publish: (taskId, state) => window.orvanBrowser?.publishTaskState?.(taskId, state),
    },
    resultPresentation: {
      render: (result) => page.turns.renderResult(result),
      conversationWithResult: history.conversationSnapshotWithResult,
      message: conversation.resultConversationMessage,
      redact: conversation.redactSensitiveTaskText,
      presentation: (result, previous) => page.taskLifecycle.taskPresentationContract(result, previous),
      historySafeResult: history.historySafeResult,
    },
  });
}
