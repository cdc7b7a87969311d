import type { ExecutionScopes } from './globals/task-execution-scopes.ts';
import type { TaskPrivacy } from './globals/task-privacy.ts';
import type { TaskTabCollection } from './globals/task-tabs.ts';
import type { WorkspaceState } from './globals/workspace-state.ts';
import type { BrowserPageSessionState } from './tabs/pages/browser-page-session.ts';
import type { TaskSessionState, TaskViewHandles } from './tasks/task-session.ts';

/** The page's state, each fact in the one store that owns it, and the elements it is shown in. */
export interface PageStores {
  readonly task: TaskSessionState;
  readonly browser: BrowserPageSessionState;
  readonly workspace: WorkspaceState;
  readonly taskTabs: TaskTabCollection;
  readonly scopes: ExecutionScopes;
  readonly privacy: TaskPrivacy;
  readonly view: TaskViewHandles;
}
