import type { PageStores } from '../../contracts/page-stores.ts';
import type { TaskPhaseSources } from '../../contracts/tasks/task-execution.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** Where it stands whether a turn of a task runs. */
export function turnSources({ task, taskTabs, scopes }: PageStores): TaskPhaseSources {
  return { taskTabs, executionScopes: scopes, workspaceTurns: task.resources.workspaceTurns };
}

/** Whether a turn of the task still runs somewhere. */
export function hasPendingTurn({ stores }: Pick<PageParts, 'stores'>, taskId: string | null): boolean {
  return feature('taskExecution').taskHasPendingTurn(taskId, turnSources(stores));
}

/** Whether its answer is still to come. A turn that has it is pending for as long as the answer is being saved. */
export function isTurnWorking({ stores }: Pick<PageParts, 'stores'>, taskId: string | null): boolean {
  return feature('taskExecution').taskPhaseSnapshot(taskId, turnSources(stores)).phase === 'working';
}
