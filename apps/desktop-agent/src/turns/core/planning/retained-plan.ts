/*
 * Finds a plan without asking the planner, for a turn that merely goes on with earlier work. A
 * launch instruction comes first and becomes a research plan. Otherwise a waiting task is needed,
 * and the kind of continuation picks how its plan is rebuilt: browser_fallback through the website
 * route, the others through CONTINUATIONS. Null leaves the turn to the planner.
 */
import { textOf } from '#shared/checks.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import type { TurnContinuation } from '#shared/turns/request.ts';
import { isAppElsewhere } from '../../../planner/connections/app-elsewhere.ts';
import {
  connectionSetupContinuationPlan,
  nativeSetupContinuationPlan,
} from '../../../planner/connections/setup-continuation.ts';
import { continuationPlan, retainedTask } from '../../../planner/retained-task.ts';
import type { WebsiteRoute } from '../../../planner/website/website-route.ts';
import type { ConnectedProviders } from '../../../providers/contract.ts';
import type { AgentTurnOptions } from '../types.ts';

interface WebsiteTools {
  readonly websiteRoute: WebsiteRoute;
  readonly connectedProviders: Pick<
    ConnectedProviders,
    'listConnectedApps' | 'bundledProviderConnectionsForSearch'
  >;
}

/** The plan of a turn that only goes on with what was planned before. Null when the planner has to be asked. */
export async function retainedPlan(turn: AgentTurnOptions, tools: WebsiteTools): Promise<PlannedTurn | null> {
  const { pendingTask, continuation, launchContext } = turn;
  if (launchContext) return researchPlan(launchContext.instruction);
  if (!pendingTask) return null;
  if (continuation === 'browser_fallback') return websitePlan(pendingTask, turn, tools);
  // A waiting task alone is not enough: without a continuation this gives null, as the message may
  // be about something else.
  return continuation && CONTINUATIONS[continuation](pendingTask, turn);
}

/** The plan that does at its website what waits for an app. The open page serves only where it is the app's own. */
export async function websitePlan(
  pending: PendingTask,
  { activePageContext, activeBrowserUrl }: Pick<AgentTurnOptions, 'activePageContext' | 'activeBrowserUrl'>,
  { websiteRoute, connectedProviders }: WebsiteTools,
): Promise<PlannedTurn | null> {
  const service = textOf(retainedTask(pending)?.service);
  const apps = await connectedProviders.listConnectedApps();
  // When the app belongs elsewhere, null goes in place of the open address, so the work doesn't
  // land on an unrelated page.
  const isOpen = activePageContext && !isAppElsewhere(service, activeBrowserUrl, apps, connectedProviders);
  return websiteRoute.pendingConnectionBrowserPlan(pending, isOpen ? activeBrowserUrl : null);
}

type Continue = (pending: PendingTask, turn: AgentTurnOptions) => PlannedTurn | null;

/**
 * browser_fallback is excluded because it needs the website tools and is handled before the
 * lookup. Any further continuation has to get an entry here to compile.
 */
const CONTINUATIONS: Readonly<Record<Exclude<TurnContinuation, 'browser_fallback'>, Continue>> = {
  login_complete: sameTask,
  native_setup_complete: (pending, { nativeWorkspace }) =>
    nativeSetupContinuationPlan(pending, nativeWorkspace),
  connection_setup_complete: (pending, { connectionSelection }) =>
    connectionSetupContinuationPlan(pending, connectionSelection),
};

function sameTask(pending: PendingTask): PlannedTurn | null {
  const retained = retainedTask(pending);
  // It waited for an app: while that is not connected, no website takes its place.
  const isForApp = retained?.connectedProvider && retained.providerRouteChoice !== 'browser';
  // A task whose route was chosen as 'browser' keeps its mode, so that choice survives the
  // sign-in.
  const task = isForApp ? { ...retained, connectionMode: 'provider' } : retained;
  // The goal closest to the task wins: its own providerGoal, then that of the pending step, then
  // that of the whole pending task.
  const goal = task?.providerGoal ?? pending.pendingStep?.goal ?? pending.goal;
  return task && continuationPlan(pending, task, goal);
}

/**
 * The status is 'ready' and not 'chat', so followPlan doesn't look for a finished text in the plan
 * but has the question answered.
 */
function researchPlan(instruction: string): PlannedTurn {
  return {
    status: 'ready',
    action: 'direct_answer',
    task: { action: 'direct_answer', description: instruction },
    goal: { effect: 'read', outcome: instruction },
    requires_current_data: true,
  };
}
