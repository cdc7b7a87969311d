import { textOf } from '#shared/checks.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedTask, PlannedTurn } from '#shared/turns/plan.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { actionDefinition } from '../../planner/action-catalog.ts';
import type { ExecutionRouting } from '../../planner/execution-routing.ts';
import { plannedAction } from '../../planner/planned-action.ts';
import { retainBrowserRouteInput } from '../../planner/website/retain-browser-input.ts';
import type { BrowserRuntime } from '../../runtime/browser-runtimes.ts';
import { withApprovedStep } from '../approvals/approved-step.ts';
import type { AgentTurnOptions } from '../core/types.ts';
import { type ActionExecutors, findExecutor } from './action-executor.ts';

export interface PlannedWork {
  readonly planned: PlannedTurn;
  readonly message: string;
  readonly browserRuntime: BrowserRuntime | null;
  readonly turn: Partial<AgentTurnOptions>;
}

/** What came of an action, or the whole result where somebody outside the core had an answer to the turn. */
export type Outcome = { readonly execution: TaskExecution } | { readonly result: AgentTurnResult };

export type CarryOutAction = (work: PlannedWork) => Promise<Outcome>;

const GENERIC_ACTION = 'sandboxed_browser_steps' satisfies ActionName;

/** Tries the ways to carry out one action, in the order in which the policy has them. */
export function createActionWork(
  executors: ActionExecutors,
  { executionRoutesForPlan }: Pick<ExecutionRouting, 'executionRoutesForPlan'>,
): CarryOutAction {
  return async function carryOutAction(work) {
    const { planned } = work;
    const action = plannedAction(planned);
    const ways = planned.task?.providerSequence
      ? // What an app has begun, only the app can go on with.
        [resumeInApp]
      : waysFor(action, executionRoutesForPlan(planned));
    for (const way of ways) {
      const outcome = await way(work);
      if (outcome) return outcome;
    }
    return { execution: notAvailable(action) };
  };

  function waysFor(action: string, routes: readonly string[]): readonly Way[] {
    // Whoever is asked for generic work walks the routes itself, up to the browser.
    if (action === GENERIC_ACTION)
      return [askOthers('all'), ...(routes.includes('browser') ? [execute] : [])];
    return routes.map((route) => (route === 'connected_provider' ? askOthers('mcp') : execute));
  }

  async function execute({ planned, message, browserRuntime, turn }: PlannedWork): Promise<Outcome | null> {
    const action = plannedAction(planned);
    const parameters = actionParameters(planned, message);
    const canonical = await turn.canonicalActionRunner?.({ browserRuntime, action, params: parameters });
    if (canonical) return { execution: canonical };
    const executor = findExecutor(executors, action);
    if (!executor) return null;
    const step = { action, parameters };
    const execution = withApprovedStep(await executor({ parameters, browserRuntime, turn }), step);
    // A task that is done at the website of an app keeps its place there when it stops.
    const place = {
      command: message,
      pageUrl: parameters.url_or_query,
      sandbox_goal: parameters.description,
    };
    const { providerRouteChoice } = turn;
    return {
      execution: retainBrowserRouteInput(execution, { providerRouteChoice, ...parameters, ...place }),
    };
  }
}

type Way = (work: PlannedWork) => Promise<Outcome | null>;

function askOthers(phase: 'all' | 'mcp'): Way {
  return async ({ planned, turn }) => {
    const activeTab = { url: turn.activeBrowserUrl };
    const result = await turn.resolveGenericBrowserTurn?.({ planned, activeTab, phase });
    return result ? { result } : null;
  };
}

async function resumeInApp({ planned, message, turn }: PlannedWork): Promise<Outcome | null> {
  const command = textOf(planned.task?.originalCommand) || message;
  const result = await turn.resumeConnectedProviderTurn?.({
    planned,
    message: command,
    userRequest: turn.message ?? message,
  });
  return result ? { result } : null;
}

/** What an executor is told: the planned inputs, what it is all for, and whether it may change anything at all. */
function actionParameters(planned: PlannedTurn, message: string): PlannedTask {
  const task = planned.task ?? {};
  const { effect = task.enforcedRisk === 'read_only' ? 'read' : null, outcome } = planned.goal ?? {};
  return {
    ...task,
    action: plannedAction(planned),
    description: task.description || outcome || message,
    // Only the user can approve, never a plan.
    approvedStateChange: false,
    enforcedRisk: effect === 'read' ? 'read_only' : 'state_change',
  };
}

export function notAvailable(action: ActionName): TaskExecution {
  const title = actionDefinition(action)?.title;
  return {
    ok: false,
    action,
    reason: 'action_unavailable',
    message: `I can’t do this yet.${title ? ` It needs “${title}”, which this version doesn’t have.` : ''}`,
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
