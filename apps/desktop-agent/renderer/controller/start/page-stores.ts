import type { TaskTabCollection } from '../../contracts/globals/task-tabs.ts';
import type { PageStores } from '../../contracts/page-stores.ts';
import { feature } from '../feature.ts';

const TASK_PAGE = {
  documentKind: 'task',
  browserDocumentOwner: 'task',
  browserReturnSurface: 'task',
} as const;

export function createPageStores(): PageStores {
  const task = feature('taskExecution').createState();
  const view = feature('taskExecution').createView(document);
  const workspace = new window.OrvanWorkspaceState.WorkspaceStateStore();
  const taskTabs: TaskTabCollection = new window.OrvanTaskTabs.TaskTabs({
    parseAgentDocumentUrl: (url) => feature('agentDocument').parseUrl(url),
    // The page's tab goes on as the task's, and stays selected if it was.
    onOwnershipChange({ taskId, nativeId }) {
      workspace.transferTabDocument(nativeId, taskTabs.url(taskId), TASK_PAGE);
      if (!taskTabs.nativeOwnershipTransferPending(nativeId))
        void window.orvanBrowser?.setPageTaskOwner?.(nativeId, taskId).catch(() => null);
    },
  });
  return Object.freeze({
    task,
    view,
    browser: feature('browserPageSession').createState(),
    workspace,
    taskTabs,
    scopes: new window.OrvanTaskExecutionScopes.TaskExecutionScopes(),
    privacy: window.OrvanTaskPrivacy.createTaskPrivacyController({
      draft: feature('taskStarter').privacy,
      app: view.app,
      currentTaskId: () => task.snapshot().currentTaskId,
    }),
  });
}
