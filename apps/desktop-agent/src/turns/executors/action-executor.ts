import type { ActionExecutor, ActionId } from '#shared/turns/action-definitions.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import { actionDefinition, knownActionId } from '../../planner/action-catalog.ts';
import type { PlannerCatalog } from '../../planner/planner-catalog.ts';
import type { BrowserRuntime } from '../../runtime/browser-runtimes.ts';
import type { AgentTurnOptions } from '../core/types.ts';

/** One action of the catalog that is to be carried out now. */
export interface ActionRequest {
  readonly action: ActionId;
  /** What the action needs to know, as it was planned. */
  readonly parameters: TaskInputs;
  readonly browserRuntime: BrowserRuntime | null;
  /** What is known of the turn around it. Who asks for this action alone tells less, or nothing. */
  readonly turn: Partial<AgentTurnOptions>;
}

/**
 * Carries out an action and tells what came of it. A step that writes needs the user's leave first: without it the
 * execution ends with the reason `permission_required` and says what it would do.
 */
export type ExecuteAction = (request: ActionRequest) => Promise<TaskExecution>;

/** What carries out which action, by its id, or for all actions of one executor of the catalog by the executor's name. */
export type ActionExecutors = { readonly [Name in ActionId | ActionExecutor]?: ExecuteAction };

/** Runs the action that was asked for, by whichever name it has had. */
export function findExecutor(
  executors: ActionExecutors,
  asked: ActionName,
): ((request: Omit<ActionRequest, 'action'>) => Promise<TaskExecution>) | undefined {
  const action = knownActionId(asked);
  const definition = actionDefinition(action);
  const execute = action && definition && (executors[action] ?? executors[definition.executor]);
  return execute ? (request) => execute({ ...request, action }) : undefined;
}

/** The planner's catalog without the actions that have no executor, so that no plan promises what cannot be done. */
export function runnableCatalog(catalog: PlannerCatalog, executors: () => ActionExecutors): PlannerCatalog {
  const isRunnable = (action: ActionName) =>
    // The core answers and declines by itself.
    action === 'direct_answer' || action === 'unsupported' || findExecutor(executors(), action) !== undefined;
  return {
    ...catalog,
    plannerActionCatalog: (options) =>
      catalog.plannerActionCatalog(options).filter(({ action }) => isRunnable(action)),
  };
}
