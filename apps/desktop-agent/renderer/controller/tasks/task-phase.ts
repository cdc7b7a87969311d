import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { turnSources } from './pending-turn.ts';

/** Lets the whole page look as the task on screen stands: at work, done, or waiting for the user. */
export function showTaskPhase({ stores }: PageParts): () => void {
  const { task, taskTabs, workspace, view } = stores;
  const sources = turnSources(stores);
  return feature('taskExecution').bindSelectedTaskPhasePresentation({
    session: task,
    taskTabs,
    workspace,
    input: feature('taskInput'),
    app: view.app,
    getPhaseSnapshot: (taskId) => feature('taskExecution').taskPhaseSnapshot(taskId, sources),
  });
}
