import { isOneOf, listOf, membersOf, textOf } from '#shared/checks.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { PendingTask } from '#shared/turns/execution.ts';
import type { PlannedTask, PlannedTurn } from '#shared/turns/plan.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import { actionDefinition } from '../action-catalog.ts';
import type { ExecutionRouting } from '../execution-routing.ts';
import { plannedAction } from '../planned-action.ts';
import { browserRecoveryTask, planWithWaitingStep, withoutApp } from '../retained-task.ts';

/** What the user chose, and what the turn is about. */
export interface WebsiteChoice {
  readonly choice: 'browser' | null;
  readonly activeUrl?: string | null;
  readonly activePageContext?: boolean;
  readonly pendingTask?: PendingTask | null;
}

/** Does at its website what a connected app would have done, when the user chose that. */
export interface WebsiteRoute {
  /** The plan that continues the waiting task in the browser, at the given address or its own. */
  pendingConnectionBrowserPlan(pending: PendingTask | null, websiteUrl?: string | null): PlannedTurn | null;
  /** The plan that continues the waiting task in the browser with a message that the planner took to go on with it. */
  pendingWebsiteContinuationPlan(pending: PendingTask | null, planned: PlannedTurn): PlannedTurn | null;
  browserRouteChoiceApplies(planned: PlannedTurn, context: WebsiteChoice): boolean;
  browserPlanForChoice(planned: PlannedTurn, context: WebsiteChoice): PlannedTurn;
}

const BROWSER_ACTION = 'sandboxed_browser_steps';

export function createWebsiteRoute({
  requireRoutingPolicy,
}: Pick<ExecutionRouting, 'requireRoutingPolicy'>): WebsiteRoute {
  const mayUseBrowser = () => requireRoutingPolicy().genericRouteOrder.includes('browser');

  function pendingConnectionBrowserPlan(
    pending: PendingTask | null,
    websiteUrl?: string | null,
  ): PlannedTurn | null {
    const retained = browserRecoveryTask(pending);
    if (!pending || !retained || !mayUseBrowser()) return null;
    const goal = retained.providerGoal ?? pending.pendingStep?.goal;
    const task = browserTask(retained, goal, websiteUrl);
    const plan: PlannedTurn = { status: 'ready', relationship: 'continue_pending', missing_fields: [] };
    if (pending.action !== 'task_plan') {
      const goal = retained.providerGoal;
      return { ...plan, action: BROWSER_ACTION, execution_route: 'browser', goal, task };
    }

    const taskPlan = planWithWaitingStep(pending, (input) => ({
      capability: BROWSER_ACTION,
      input: { ...input, ...task },
    }));
    return { ...plan, action: 'task_plan', task: { ...pending, taskPlan }, task_plan: taskPlan };
  }

  function browserRouteChoiceApplies(planned: PlannedTurn, context: WebsiteChoice): boolean {
    const { choice, pendingTask } = context;
    const isSingle = listOf(planned.task_plan?.steps).length === 0;
    if (choice !== 'browser' || planned.status !== 'ready' || !isSingle) return false;
    if (!unlessUnavailable(mayUseBrowser)) return false;
    // Work that an app has begun stays with the app.
    const awaitsConnection =
      pendingTask?.connectedProvider && pendingTask.connectionRequired && !pendingTask.providerSequence;
    if (pendingTask && !awaitsConnection) return false;
    if (!runsInBrowser(plannedAction(planned))) return false;
    return Boolean(pendingTask) || isAboutOpenSite(planned, context);
  }

  return Object.freeze({
    pendingConnectionBrowserPlan,
    pendingWebsiteContinuationPlan(pending, planned) {
      const isContinued =
        planned.status === 'ready' &&
        planned.relationship === 'continue_pending' &&
        planned.execution_route === 'browser' &&
        isOneOf(plannedAction(planned), [BROWSER_ACTION, 'task_plan']);
      return isContinued ? pendingConnectionBrowserPlan(pending) : null;
    },
    browserRouteChoiceApplies,
    browserPlanForChoice(planned, context): PlannedTurn {
      if (!browserRouteChoiceApplies(planned, context)) return planned;
      const task = planned.task ?? {};
      const url_or_query = task.url_or_query || context.activeUrl;
      return { ...planned, action: BROWSER_ACTION, task: { ...task, action: BROWSER_ACTION, url_or_query } };
    },
  } satisfies WebsiteRoute);
}

/** The task as one for the browser. What was approved for the app is not approved here. */
function browserTask(
  retained: PlannedTask,
  goal: PlannedTurn['goal'],
  websiteUrl: string | null | undefined,
): PlannedTask {
  const task = withoutApp(retained);
  return {
    ...task,
    // A step for an app has no address: the app's website is searched for then.
    url_or_query: websiteUrl || guidedAddress(retained.accessGuide) || task.url_or_query || retained.service,
    action: BROWSER_ACTION,
    providerRouteChoice: 'browser',
    approvedStateChange: false,
    enforcedRisk: mayOnlyRead(goal, task.enforcedRisk) ? 'read_only' : 'state_change',
  };
}

function mayOnlyRead(goal: PlannedTurn['goal'], enforcedRisk: PlannedTask['enforcedRisk']): boolean {
  return goal ? goal.effect === 'read' : enforcedRisk === 'read_only';
}

function guidedAddress(guide: unknown): string | null {
  const { website, expiresAt } = membersOf(guide);
  return Date.parse(textOf(expiresAt)) > Date.now() ? textOf(membersOf(website).url) : null;
}

function runsInBrowser(action: ActionName): boolean {
  if (action === BROWSER_ACTION) return true;
  const definition = actionDefinition(action);
  return definition !== null && !definition.sourceCapture && ['api', 'browser'].includes(definition.executor);
}

function isAboutOpenSite(planned: PlannedTurn, { activePageContext, activeUrl }: WebsiteChoice): boolean {
  const page = parseWebUrl(activeUrl);
  if (!activePageContext || !page) return false;
  const { url_or_query: destination } = planned.task ?? {};
  return !destination || URL.parse(textOf(destination))?.origin === page.origin;
}

/** Whether something is offered. Without a policy nothing is, and nothing fails. */
function unlessUnavailable(isOffered: () => boolean): boolean {
  try {
    return isOffered();
  } catch {
    return false;
  }
}
