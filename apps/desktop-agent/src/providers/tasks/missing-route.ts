// What is tried when no connection can serve a request: an adapter of our own, a saved API, a program for a known API,
// the caller's browser. Last, the user is asked to connect the service.

import { withShown } from '#shared/ai/told-words.ts';
import { isOneOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import type { ServiceAccessGuide } from '#shared/providers/site-access.ts';
import type { WrittenSource } from '#shared/publishing/contract.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { SaidMessage } from '#shared/turns/history.ts';
import type { PlannedTurn } from '#shared/turns/plan.ts';
import { TOLD_AS_WAITING } from '#shared/turns/proposal.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { discoveryDomain } from '#shared/web/discovery-domain.ts';
import { isConnectionOf } from '../../planner/connections/match-connection.ts';
import { plannedAction } from '../../planner/planned-action.ts';
import type { ApiProgramOptions } from '../neighbours.ts';
import {
  connectionRequiredExecution,
  type NamedProvider,
  nativeHandoffTurn,
  providerDisconnectedExecution,
  providerExecutionTurn,
  providerFailureTurn,
} from './records.ts';
import type { ProviderTaskTools } from './task-tools.ts';
import { isResolvedSource } from './tools/source-bindings.ts';
import type { ProviderTurn } from './types.ts';

type Answer = AgentTurnResult | null;

/**
 * Looks for a way to do what no connection could. Without a connection every request is tried. One that a connection
 * failed is, only when no public page can answer it.
 */
export async function resolveMissingMcpRoute(
  tools: ProviderTaskTools,
  turn: ProviderTurn,
  service: string,
  connection: ProviderConnection | null,
): Promise<Answer> {
  const { planned } = turn;
  const needsAccount = isWrite(planned) || planned.requires_private_data === true;
  if (connection && !needsAccount) return null;
  const named = { label: service };
  const refused = refusal(turn, named);
  if (refused) return refused;

  const guide = await accessGuide(tools, service);
  const answer =
    (await nativeTurn(tools, turn, guide)) ??
    (await existingApiTurn(tools, turn, service)) ??
    ifAvailable(await apiProgramTurn(tools, turn, named, { service }));
  if (answer) return answer;
  if (canContinueDelegatedBrowserTask(tools, turn, connection) || !needsAccount) return null;
  const hadConnection = planned.task?.connectedProvider && !planned.task.connectionRequired;
  if (!connection && hadConnection)
    return providerExecutionTurn(named, turn, providerDisconnectedExecution(named));
  return connectionRequiredTurn(tools, turn, { service, guide, connection });
}

export function accessGuide(
  { guidance }: ProviderTaskTools,
  service: string,
): Promise<ServiceAccessGuide | null> {
  return guidance.lookupServiceAccessGuidance(service).catch(() => null);
}

function isWrite({ goal }: PlannedTurn): boolean {
  return isOneOf(goal?.effect, ['write', 'state_change']);
}

function isFromDocument({ task }: PlannedTurn): boolean {
  return membersOf(task?.source as Unread<WrittenSource>).kind === 'document';
}

export function isDocumentWriteHandoff(planned: PlannedTurn): boolean {
  return isFromDocument(planned) && isWrite(planned);
}

/** Whether the user chose the account, or its tools have begun the task: then no other way may take it. */
export function staysWithProvider({ task }: PlannedTurn): boolean {
  return task?.connectionMode === 'provider' || Boolean(task?.providerSequence);
}

/** Whether the user added or approved a connection. It answers for itself, also when it is in trouble. */
export function isUsersOwn(connection: ProviderConnection | null): boolean {
  return connection?.source === 'user_connected_site' || Boolean(connection?.approvedAt);
}

/** Whether nobody has asked for the app, and it was taken only because a page of its site is open. */
function standsInForPage(
  connection: ProviderConnection,
  { planned: { goal, task, mcpRequestedService }, activeUrl }: ProviderTurn,
): boolean {
  const isOfSite = (url: unknown) => discoveryDomain(url) === connection.domain;
  const service = mcpRequestedService ?? (goal?.service || task?.service);
  // The planner calls a site by its app's name, too, but gives an address only for a page.
  const isMeant = isConnectionOf(connection, textOf(service)) && !isOfSite(task?.url_or_query);
  return isOfSite(activeUrl) && !isMeant;
}

export function canContinueDelegatedBrowserTask(
  { requireRoutingPolicy }: ProviderTaskTools,
  turn: ProviderTurn,
  connection: ProviderConnection | null,
): boolean {
  const { planned, allowUnavailableFallback } = turn;
  return (
    allowUnavailableFallback === true &&
    plannedAction(planned) === 'sandboxed_browser_steps' &&
    !staysWithProvider(planned) &&
    (!connection || !isUsersOwn(connection) || standsInForPage(connection, turn)) &&
    requireRoutingPolicy().genericRouteOrder.includes('browser')
  );
}

/** Whether a failure may be left to another way: it asks nothing, holds nothing and has changed nothing. */
export function unavailableProviderExecution(execution: TaskExecution | null | undefined): boolean {
  if (!execution?.routeUnavailable) return false;
  const { ok, needsUserInput, needsLogin, outcomeUnknown, permission, dynamicApiPlan } = execution;
  return !(ok || needsUserInput || needsLogin || outcomeUnknown || permission || dynamicApiPlan);
}

export function ifAvailable(answer: Answer): Answer {
  return unavailableProviderExecution(answer?.execution) ? null : answer;
}

/** Why nothing may run for the request at all. */
export function refusal(turn: ProviderTurn, provider: NamedProvider): Answer {
  const { goal, task } = turn.planned;
  if (turn.readOnly && goal?.effect !== 'read') {
    return providerFailureTurn(
      provider,
      turn,
      'This execution only permits account reads. No changes were made.',
    );
  }
  if (isResolvedSource(task?.source)) return null;
  return providerFailureTurn(
    provider,
    turn,
    'The saved source content is unavailable. Read the source again before continuing. No changes were made.',
  );
}

function goalText({ planned: { task, goal }, message }: ProviderTurn): string {
  return task?.description || goal?.outcome || message;
}

export async function nativeTurn(
  tools: ProviderTaskTools,
  turn: ProviderTurn,
  guide: ServiceAccessGuide | null,
): Promise<Answer> {
  const { task, goal } = turn.planned;
  if (!guide?.nativeAction || task?.connectionMode === 'provider') return null;
  const execution = await tools.runNativeIntegration(guide.nativeAction, {
    ...task,
    description: goalText(turn),
    enforcedRisk: goal?.effect === 'read' ? 'read_only' : 'state_change',
  });
  return execution && nativeHandoffTurn(execution, turn.message);
}

/** Runs a program against the one API that the user saved for the service. */
export async function existingApiTurn(
  tools: ProviderTaskTools,
  turn: ProviderTurn,
  service: string,
): Promise<Answer> {
  const { planned } = turn;
  const destination = isFromDocument(planned) ? null : planned.task?.url_or_query;
  const saved = await tools.apis.findGenericApiConnection(service, destination).catch(() => null);
  if (!saved) return null;
  const { descriptor, credential } = saved;
  const options = { service: descriptor.id, activeUrl: null, credential, providerDefinition: descriptor };
  return apiProgramTurn(tools, turn, { label: descriptor.label }, options);
}

/** Has a program written and run. Null where no API applies. */
export async function apiProgramTurn(
  { programs }: ProviderTaskTools,
  turn: ProviderTurn,
  provider: NamedProvider,
  { service, activeUrl, ...options }: ApiProgramOptions & { readonly service: string },
): Promise<Answer> {
  const { planned, message, ...context } = turn;
  const refused = refusal(turn, provider);
  if (refused) return refused;
  const destination = textOf(planned.task?.url_or_query);
  const usualUrl = URL.canParse(destination) ? destination : turn.activeUrl;
  const execution = await programs().executeDynamicApiGoal(
    {
      goal: goalText(turn),
      service,
      effect: planned.goal?.effect ?? null,
      activeUrl: activeUrl === undefined ? usualUrl : activeUrl,
      source: planned.task?.source,
      conversationMessages: withProposal(turn),
    },
    { ...context, ...options },
  );
  return execution && providerExecutionTurn(provider, turn, { ...execution, route: 'api', command: message });
}

/**
 * The conversation with the call that waits for approval: a message may change a part of it, and the program is
 * written anew.
 */
function withProposal({ conversationMessages = [], proposedCall }: ProviderTurn): readonly SaidMessage[] {
  if (!proposedCall) return conversationMessages;
  const text = withShown(`${TOLD_AS_WAITING}.`, proposedCall.arguments);
  return [...conversationMessages, { role: 'assistant', text }];
}

function connectionRequiredTurn(
  tools: ProviderTaskTools,
  turn: ProviderTurn,
  {
    service,
    guide,
    connection,
  }: { service: string; guide: ServiceAccessGuide | null; connection: object | null },
): AgentTurnResult {
  const named = { label: service };
  const label = guide?.label || tools.labelForService(service);
  const possible = [
    (connection || tools.directory.bundledProviderConnectionsForSearch(service).length > 0) && 'mcp',
    tools.programs().dynamicApiConnectionMetadata(service) && 'api',
  ];
  const execution = connectionRequiredExecution(service, label, {
    connectionMethods: tools
      .requireRoutingPolicy()
      .skillRouteOrder.filter((route) => possible.includes(route)),
    ...(guide?.connectionSummary && { message: guide.connectionSummary }),
    ...(guide && { accessGuide: guide }),
  });
  const result = providerExecutionTurn(named, turn, execution);
  const planSteps = result.planSteps?.with(0, {
    title: `Connect to ${label}`,
    detail: 'A destination connection is required.',
    status: 'in_progress',
  });
  return { ...result, planSteps };
}
