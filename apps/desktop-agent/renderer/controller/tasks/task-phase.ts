import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** Lets the whole page look as the task on screen stands: at work, done, or waiting for the user. */
export function showTaskPhase({ stores: { task, tabs, workspace, scopes, view } }: PageParts): () => void {
  const sources = { tabs, executionScopes: scopes, workspaceTurns: task.resources.workspaceTurns };
  return feature('taskExecution').bindSelectedTaskPhasePresentation({
    session: task,
    tabs,
    workspace,
    input: feature('taskInput'),
    app: view.app,
    getPhaseSnapshot: (taskId) => feature('taskExecution').taskPhaseSnapshot(taskId, sources),
  });
}
