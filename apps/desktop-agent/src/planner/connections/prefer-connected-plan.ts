import type { ConnectedApp } from '#shared/ai/facts/told.ts';
import { isFilledText, isOneOf, listOf, textOf } from '#shared/checks.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import { actionDefinition } from '../action-catalog.ts';
import { plannedAction } from '../planned-action.ts';
import { isConnectionOf, matchingConnectedMcp, selectedConnectedMcp } from './match-connection.ts';

export interface ConnectedPlanContext {
  readonly connections: readonly ConnectedApp[];
  readonly message: string;
  /** Belongs to the site that is open. */
  readonly activeConnection?: ConnectedApp | null;
  /** What the planner says of the connection to use. */
  readonly providerSelection?: PlannedTurn['provider_selection'] | null;
}

const BROWSER_ACTION = 'sandboxed_browser_steps';
const WRITES = ['write', 'state_change'];
const ANSWERS = "answer the user's question using the connected provider";

/** Plans to use the one connected app that does what was asked, rather than its website. */
export function preferConnectedMcpPlan(planned: PlannedTurn, context: ConnectedPlanContext): PlannedTurn {
  if (!mayUseConnection(planned, context.providerSelection)) return planned;
  const task = planned.task ?? {};
  const goal = planned.goal ?? {};
  const service = textOf(goal.service || task.service);
  const connection = chosenConnection(service, context);

  const isRead =
    (planned.request_kind === 'private_data' && planned.risk === 'read') ||
    [goal.effect, task.effect].includes('read');
  const effect = goal.effect || task.effect || (isRead ? 'read' : 'none');
  const isWrite = isOneOf(effect, WRITES);
  if (isWrite && connection?.accessMode === 'read_only') return planned;
  const isAsking = planned.status === 'needs_input';
  // What a read still needs, the app's own tools know better. An incomplete write waits for the user.
  if (isAsking && !(connection && isRead)) return planned;

  const action = plannedAction(planned);
  if (action === BROWSER_ACTION) {
    if (!connection || !(isRead || isWrite)) return planned;
    return { ...connectedPlan(connection, ANSWERS), action: planned.action };
  }
  if (!action) return planned;
  const definition = actionDefinition(action);
  if (!definition && !connection && service && (isWrite || effect === 'read')) return discoveryPlan();
  if (action !== 'direct_answer') {
    const isProviderWork = isRead || isWrite || definition?.effect === 'read';
    const isProviderAction = !definition || isOneOf(definition.executor, ['browser', 'api', 'integration']);
    if (!isProviderWork || !isProviderAction) return planned;
  }
  return connection ? connectedPlan(connection, action === 'direct_answer' ? ANSWERS : action) : planned;

  function connectedPlan(app: ConnectedApp, operation: string): PlannedTurn {
    const ownName = (name?: string | null) => (isConnectionOf(app, textOf(name)) ? name : app.label);
    const missing = (planned.missing_fields ?? []).filter((field) => isFilledText(field));
    return {
      ...planned,
      status: 'ready',
      action: BROWSER_ACTION,
      missing_fields: [],
      mcpPreferredAction: action === BROWSER_ACTION ? planned.mcpPreferredAction || action : action,
      mcpRequestedService: planned.mcpRequestedService || service,
      goal: {
        ...goal,
        service: ownName(goal.service),
        effect: isWrite ? effect : 'read',
        outcome: goal.outcome || task.description || context.message,
        operation: goal.operation || operation,
        success_criteria: goal.success_criteria || 'Return a verified result from the connected provider.',
      },
      task: {
        ...task,
        action: BROWSER_ACTION,
        service: ownName(task.service),
        description: task.description || context.message,
        originalCommand: task.originalCommand || context.message,
        providerUserInputFields: isAsking ? missing.slice(0, 20) : (task.providerUserInputFields ?? []),
      },
    };
  }

  /** The plan to find an app and connect it. Nobody here knows the action, so one is needed that does. */
  function discoveryPlan(): PlannedTurn {
    return {
      ...planned,
      action: BROWSER_ACTION,
      mcpPreferredAction: action,
      goal: { ...goal, service, effect },
      task: {
        ...task,
        action: BROWSER_ACTION,
        service,
        originalCommand: task.originalCommand || context.message,
      },
    };
  }
}

function mayUseConnection(
  planned: PlannedTurn,
  selection: PlannedTurn['provider_selection'] | null,
): boolean {
  const { status, task_plan, requires_private_data, request_kind } = planned;
  const isPublic =
    requires_private_data === false && isOneOf(request_kind, ['information', 'chat', 'current_time']);
  const definition = actionDefinition(plannedAction(planned));
  return (
    isOneOf(status, ['ready', 'needs_input']) &&
    // Each step of a longer task has a source of its own.
    listOf(task_plan?.steps).length === 0 &&
    selection?.confidence !== 'ambiguous' &&
    !isPublic &&
    !definition?.sourceCapture &&
    !definition?.ownsProviderRouting
  );
}

/**
 * The connection that a plan is for. A service that was named decides alone: the account of the open page must not
 * stand in for it.
 */
function chosenConnection(service: string, context: ConnectedPlanContext): ConnectedApp | null {
  const { connections, message, activeConnection, providerSelection } = context;
  if (providerSelection?.confidence === 'exact') return selectedConnectedMcp(connections, providerSelection);
  if (service) return matchingConnectedMcp(connections, { service });
  return activeConnection ?? matchingConnectedMcp(connections, { message });
}
