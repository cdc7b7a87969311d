import type { PendingTask } from '#shared/turns/execution.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type { TurnContinuation } from '#shared/turns/request.ts';
import {
  connectionSetupContinuationPlan,
  nativeSetupContinuationPlan,
} from '../../../planner/connections/setup-continuation.ts';
import { continuationPlan, retainedTask } from '../../../planner/retained-task.ts';
import type { WebsiteRoute } from '../../../planner/website/website-route.ts';
import type { AgentTurnOptions } from '../types.ts';

/** The plan of a turn that only goes on with what was planned before. Null when the planner has to be asked. */
export function retainedPlan(turn: AgentTurnOptions, websiteRoute: WebsiteRoute): PlannedTurn | null {
  const { pendingTask, continuation, launchContext } = turn;
  if (launchContext) return researchPlan(launchContext.instruction);
  if (!pendingTask) return null;
  return continuation && CONTINUATIONS[continuation](pendingTask, turn, websiteRoute);
}

type Continue = (
  pending: PendingTask,
  turn: AgentTurnOptions,
  websiteRoute: WebsiteRoute,
) => PlannedTurn | null;

const CONTINUATIONS: Readonly<Record<TurnContinuation, Continue>> = {
  login_complete: sameTask,
  browser_fallback: (pending, { activePageContext, activeBrowserUrl }, { pendingConnectionBrowserPlan }) =>
    pendingConnectionBrowserPlan(pending, activePageContext ? activeBrowserUrl : null),
  native_setup_complete: (pending, { nativeWorkspace }) =>
    nativeSetupContinuationPlan(pending, nativeWorkspace),
  connection_setup_complete: (pending, { connectionSelection }) =>
    connectionSetupContinuationPlan(pending, connectionSelection),
};

function sameTask(pending: PendingTask): PlannedTurn | null {
  const retained = retainedTask(pending);
  // It waited for an app: while that is not connected, no website takes its place.
  const isForApp = retained?.connectedProvider && retained.providerRouteChoice !== 'browser';
  const task = isForApp ? { ...retained, connectionMode: 'provider' } : retained;
  const goal = task?.providerGoal ?? pending.pendingStep?.goal ?? pending.goal;
  return task && continuationPlan(pending, task, goal);
}

function researchPlan(instruction: string): PlannedTurn {
  return {
    status: 'ready',
    action: 'direct_answer',
    task: { action: 'direct_answer', description: instruction },
    goal: { effect: 'read', outcome: instruction },
    requires_current_data: true,
  };
}
