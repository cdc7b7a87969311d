import { type JsonRecord, membersOf, textOf } from '#shared/checks.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { actionDefinition } from '../../../planner/action-catalog.ts';
import type { ExecutionRouting } from '../../../planner/execution-routing.ts';
import { plannedAction } from '../../../planner/planned-action.ts';
import type { BrowserRuntime } from '../../../runtime/browser-runtimes.ts';
import type { AgentTurnOptions } from '../types.ts';
import { type ActionExecutors, findExecutor } from './action-executor.ts';

export interface PlannedWork {
  readonly planned: JsonRecord;
  readonly message: string;
  readonly runtime: BrowserRuntime | null;
  readonly turn: Partial<AgentTurnOptions>;
}

/** What came of an action, or the whole result where somebody outside the core had an answer to the turn. */
export type Outcome = { readonly execution: TaskExecution } | { readonly result: AgentTurnResult };

export type CarryOutAction = (work: PlannedWork) => Promise<Outcome>;

const GENERIC_ACTION = 'sandboxed_browser_steps';

/** Tries the ways to carry out one action, in the order in which the policy has them. */
export function createActionWork(
  executors: ActionExecutors,
  { executionRoutesForPlan }: Pick<ExecutionRouting, 'executionRoutesForPlan'>,
): CarryOutAction {
  return async function carryOutAction({ planned, message, runtime, turn }) {
    const action = plannedAction(planned);
    const routes = executionRoutesForPlan(planned);
    const isGeneric = action === GENERIC_ACTION;
    const { providerSequence, originalCommand } = membersOf(planned.task);
    if (providerSequence) {
      // What an app has begun, only the app can go on with.
      const request = { planned, message: textOf(originalCommand) || message, userRequest: message };
      const result = await turn.resumeConnectedProviderTurn?.(request);
      return result ? { result } : { execution: notAvailable(action) };
    }
    if (isGeneric || routes.includes('connected_provider')) {
      const result = await turn.resolveGenericBrowserTurn?.({
        planned,
        activeTab: { url: turn.activeBrowserUrl },
        phase: isGeneric ? 'all' : 'mcp',
      });
      if (result) return { result };
    }

    const parameters = actionParameters(planned, message);
    const canonical = await turn.canonicalActionRunner?.({ runtime, action, params: parameters });
    if (canonical) return { execution: canonical };
    const execute = findExecutor(executors, action);
    const isOpen = routes.includes(isGeneric ? 'browser' : 'typed_action');
    if (!execute || !isOpen) return { execution: notAvailable(action) };
    return { execution: await execute({ action, parameters, runtime, turn }) };
  };
}

/** What an executor is told: the planned inputs, what it is all for, and whether it may change anything at all. */
function actionParameters(planned: JsonRecord, message: string): JsonRecord {
  const task = membersOf(planned.task);
  const { effect = task.enforcedRisk === 'read_only' ? 'read' : null, outcome } = membersOf(planned.goal);
  return {
    ...task,
    action: plannedAction(planned),
    description: task.description || outcome || message,
    // Only the user can approve, never a plan.
    approvedStateChange: false,
    enforcedRisk: effect === 'read' ? 'read_only' : 'state_change',
  };
}

export function notAvailable(action: string): TaskExecution {
  const title = actionDefinition(action)?.title;
  return {
    ok: false,
    action,
    reason: 'action_unavailable',
    message: title ? `“${title}” is not available here yet.` : 'I can’t do this yet.',
  };
}

export function executionOf(outcome: Outcome): TaskExecution {
  if ('execution' in outcome) return outcome.execution;
  const { execution, ok, status, assistantMessage, pendingTask } = outcome.result;
  return {
    ok,
    ...execution,
    message: assistantMessage || execution?.message,
    ...(status === 'needs_input' && { needsUserInput: true }),
    ...(pendingTask && { pendingTask }),
  };
}
