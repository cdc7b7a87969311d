import type { PageStores } from '../../contracts/page-stores.ts';
import { feature } from '../feature.ts';

export function createPageStores(): PageStores {
  const task = feature('taskExecution').createState();
  const view = feature('taskExecution').createView(document);
  return Object.freeze({
    task,
    view,
    browser: feature('browserPageSession').createState(),
    workspace: new window.OrvanWorkspaceState.WorkspaceStateStore(),
    tabs: new window.OrvanTaskTabs.TaskTabs(),
    scopes: new window.OrvanTaskExecutionScopes.TaskExecutionScopes(),
    privacy: window.OrvanTaskPrivacy.createTaskPrivacyController({
      draft: feature('taskStarter').privacy,
      app: view.app,
      currentTaskId: () => task.snapshot().currentTaskId,
    }),
  });
}
