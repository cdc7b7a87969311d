import type { BrowserPageSessionState } from '../../contracts/features/browser-page-session.ts';
import type { TaskSessionState, TaskViewHandles } from '../../contracts/features/task-session.ts';
import type { ExecutionScopes } from '../../contracts/globals/task-execution-scopes.ts';
import type { TaskPrivacy } from '../../contracts/globals/task-privacy.ts';
import type { TaskTabCollection } from '../../contracts/globals/task-tabs.ts';
import type { WorkspaceState } from '../../contracts/globals/workspace-state.ts';
import { feature } from '../feature.ts';

/** The page's state, each fact in the one store that owns it, and the elements it is shown in. */
export interface PageStores {
  readonly task: TaskSessionState;
  readonly browser: BrowserPageSessionState;
  readonly workspace: WorkspaceState;
  readonly tabs: TaskTabCollection;
  readonly scopes: ExecutionScopes;
  readonly privacy: TaskPrivacy;
  readonly view: TaskViewHandles;
}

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
