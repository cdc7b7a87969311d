// What a task in a connected app answers with.

import { BRAND_NAME } from '#shared/brand-config.ts';
import { isOneOf } from '#shared/checks.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import type { ProposedCall } from '#shared/providers/contract.ts';
import type { ProviderPlan } from '#shared/providers/plan.ts';
import type { ProviderToolResult } from '#shared/providers/tools.ts';
import { createAuthorizationRecovery } from '#shared/tasks/task-recovery.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { PendingTask, TaskExecution } from '#shared/turns/execution.ts';
import type { PlannedGoal } from '#shared/turns/plan.ts';
import type { ApprovalPreview } from '#shared/turns/proposal.ts';
import type { AgentTurnResult, PlanStep } from '#shared/turns/result.ts';
import { googleWorkspaceAccessRequest } from '../../integrations/contract.ts';
import { pendingTaskForExecution } from '../../turns/results/waiting-task.ts';
import { httpStatusOf, tookTooLong } from '../client/failures.ts';
import { providerDisplayLabel } from '../display-label.ts';
import { forbiddenInWords } from './tools/results.ts';
import type { ProviderTurn } from './types.ts';

/** Who answers: a connection, or only the name of a service. */
export type NamedProvider = Pick<ProviderConnection, 'label'> & Partial<ProviderConnection>;

/**
 * The three fields of a turn that are read here. `providerLoginExecution` builds such an object
 * itself, with a goal and a message but no task, so the code below has to cope with a missing
 * `task`.
 */
type Asked = Pick<ProviderTurn, 'planned' | 'message' | 'proposedCall'>;

/**
 * Spread into the executions built here. `providerExecutionTurn` also compares against its
 * `action` to tell a generic provider result from one that carries an action of its own.
 */
export const PROVIDER_ACTION = { action: 'connected_provider_action', source: 'connected_provider' } as const;

export const NO_OTHER_WAY = 'No browser or public-web fallback was used.';

/**
 * Turns the outcome of a provider action into the answer of a whole turn. Status and message come
 * from `outcomeOf`. A pending task is attached only while `needsInput` holds, so a finished or
 * blocked turn carries null there.
 */
export function providerExecutionTurn(
  connection: NamedProvider,
  asked: Asked,
  execution: TaskExecution,
): AgentTurnResult {
  const { goal, task } = asked.planned;
  const operation = actionFrom(goal?.operation || task?.action);
  // Only the generic action gives way to the operation that was asked for. An execution that
  // already names another action keeps it, and so does one for which `actionFrom` yields nothing.
  const isRenamed = operation && execution.action === PROVIDER_ACTION.action;
  // One stamp serves as both start and finish: it says when the answer was put together, not how
  // long the action took.
  const now = new Date().toISOString();
  return {
    ...outcomeOf(execution, asked.message),
    startedAt: now,
    finishedAt: now,
    pendingTask: needsInput(execution) ? providerPendingTask(asked, connection, execution) : null,
    planSteps: planSteps(connection, execution),
    execution: {
      ...execution,
      ...(isRenamed && { action: operation }),
      route: providerExecutionRoute(connection, execution),
    },
    details: { source: 'connected_provider', provider: connection.label },
  };
}

/** The turn of an adapter of our own, which has neither a connection nor steps. */
export function nativeHandoffTurn(execution: TaskExecution, message: string): AgentTurnResult {
  // Shares `outcomeOf` with provider turns, so a `permission_required` execution becomes
  // `needs_input` here too, but the execution itself is passed on without a new action or route.
  return {
    ...outcomeOf(execution, message),
    pendingTask: pendingTaskForExecution(execution, null),
    planSteps: [],
    execution,
  };
}

export function providerFailureTurn(
  connection: NamedProvider,
  asked: Asked,
  message: string,
): AgentTurnResult {
  return providerExecutionTurn(connection, asked, providerFailureExecution(connection, message));
}

/**
 * Decides for status, plan steps and pending task alike whether a turn waits for the user. A held
 * approval counts by its reason alone, even where `needsUserInput` was not set.
 */
export function needsInput({ needsUserInput, reason }: TaskExecution): boolean {
  return needsUserInput === true || reason === 'permission_required';
}

function outcomeOf(execution: TaskExecution, command: string): AgentTurnResult {
  const waits = needsInput(execution);
  // Waiting is looked at before success. An execution with `ok: false` and reason
  // `permission_required` gives a turn with `ok: true` and status `needs_input`; without that
  // reason or the flag, the same execution is `blocked`.
  return {
    ok: execution.ok || waits,
    mode: 'agent_turn',
    status: waits ? 'needs_input' : execution.ok ? 'completed' : 'blocked',
    assistantMessage: execution.message,
    executableCommand: command,
  };
}

/**
 * The last two steps follow the outcome: waiting with `ok: false` gives `in_progress` and
 * `pending`, success without waiting gives `done` twice, and a plain failure gives `blocked`
 * twice.
 */
function planSteps({ label }: NamedProvider, execution: TaskExecution): PlanStep[] {
  const { ok, reason, message = '' } = execution;
  const waits = needsInput(execution);
  return [
    {
      title: `Connect to ${label}`,
      detail: 'Found and connected the provider automatically.',
      status: 'done',
    },
    {
      title: reason === 'permission_required' ? 'Review action' : 'Run provider action',
      detail: message,
      status: waits ? 'in_progress' : ok ? 'done' : 'blocked',
    },
    {
      title: 'Verify result',
      detail: ok
        ? 'The provider returned a result for the requested action.'
        : 'Verification will continue after the required input.',
      status: ok ? 'done' : waits ? 'pending' : 'blocked',
    },
  ];
}

/**
 * Names the way an execution went. A missing connection means that no way was taken, so the route
 * is empty even if the execution carries one. Otherwise a given route wins, and the default is
 * `mcp`, except for `google_drive` without `remoteMcp`, which is `api`.
 */
export function providerExecutionRoute(
  { id, remoteMcp }: NamedProvider,
  { reason, route }: TaskExecution,
): unknown {
  if (reason === 'provider_connection_required') return '';
  return route || (id === 'google_drive' && !remoteMcp ? 'api' : 'mcp');
}

/**
 * Builds the task that is kept until the user has answered. The earlier task is spread first, so
 * what follows replaces its fields, while an `accessGuide` or `providerSequence` from before
 * survives if this execution brings none. `connectionRequired` and `proposedCall` are written even
 * when undefined, because leaving the keys out would let stale values through.
 */
export function providerPendingTask(
  { planned: { task, goal }, message, proposedCall: before }: Asked,
  { label }: NamedProvider,
  execution: Partial<TaskExecution>,
): PendingTask {
  const { reason, accessGuide, providerSequence, providerPlan, dynamicApiPlan, approvalPreview } = execution;
  return {
    ...task,
    action: PROVIDER_ACTION.action,
    connectedProvider: true,
    // A task that was connected meanwhile no longer waits for that.
    connectionRequired: reason === 'provider_connection_required' || undefined,
    ...(Boolean(accessGuide) && { accessGuide }),
    service: label,
    description: task?.description || message,
    originalCommand: task?.originalCommand || message,
    providerGoal: goal ?? null,
    ...(Boolean(providerSequence) && { providerSequence }),
    // One that was decided meanwhile is no longer proposed. While the app is signed out nothing can be.
    proposedCall:
      (providerPlan && proposedCall(label, providerPlan)) ||
      (dynamicApiPlan && proposedChanges(label, approvalPreview)) ||
      (execution.needsLogin && before) ||
      undefined,
  };
}

/** What a program would change, in the words of its card: "Leave out the last sentence" is about these. */
function proposedChanges(service: string, preview?: ApprovalPreview): ProposedCall | undefined {
  const { fields = [], isCut } = preview ?? {};
  // Without a complete list of fields there is no proposal, and `providerPendingTask` goes on to
  // its next source. A field labelled "Text" with the value "Tea" would become the change "Text:
  // Tea".
  if (isCut || fields.length === 0) return undefined;
  const changes = fields.map(({ label, value }) => `${label}: ${value}`);
  return { service, tool: 'API', arguments: { changes } };
}

function proposedCall(service: string, plan: ProviderPlan): ProposedCall {
  const { tool, arguments: args, named } = plan;
  // An empty or missing `named` spreads nothing, so the key is absent rather than an empty list.
  return { service, tool: tool.name, arguments: args, ...(named?.length && { named }) };
}

/** Says of a read that gave nothing what is known of the reason. */
export function noResult(app: string, error?: unknown): string {
  const isBusy = isOneOf(httpStatusOf(error), [429, 503]);
  // The first reason that applies is told: a refusal in the app's words, then status 429 or 503,
  // then a timeout, and last the general phrase. Each one has to read on from the name of the app,
  // as in "Notes is too busy to answer right now."
  const what =
    forbiddenInWords(error) ||
    (isBusy && 'is too busy to answer right now') ||
    (tookTooLong(error) ? 'took too long to answer' : 'did not return a usable result');
  return `${app} ${what}. Nothing else was attempted.`;
}

/**
 * The base of the failure answers. `more` is spread last, so a caller can replace the reason as
 * well as add fields, which `connectionRequiredExecution` and `providerManualActionExecution` rely
 * on.
 */
export function providerFailureExecution(
  { label }: NamedProvider,
  message: string,
  more?: Partial<TaskExecution>,
): TaskExecution {
  return {
    ok: false,
    ...PROVIDER_ACTION,
    reason: 'provider_action_failed',
    provider: label,
    message,
    ...more,
  };
}

/** The answer when an app has to be connected. The card under it does that, and then goes on with the task. */
export function connectionRequiredExecution(
  service: string,
  label: string,
  more?: Partial<TaskExecution>,
): TaskExecution {
  // `service` is stored as the provider, while `label` is what the user reads. The reason set here
  // is what later empties the route and marks the pending task as `connectionRequired`.
  return providerFailureExecution({ label: service }, `I need access to ${label} to continue.`, {
    reason: 'provider_connection_required',
    needsUserInput: true,
    providerLabel: label,
    browserFallbackAvailable: true,
    ...more,
  });
}

/** The answer when the provider no longer accepts the saved authorisation. */
export function providerReconnectExecution(
  connection: NamedProvider,
  {
    authorizationUrl: url = null,
    permissions,
  }: Pick<ProviderToolResult, 'authorizationUrl' | 'permissions'> = {},
): TaskExecution {
  const service = providerDisplayLabel(connection);
  const external = connection.oauth?.externalAuthorization === true;
  // The scopes of the connection stand in only for the recovery. The execution itself lists
  // `requiredPermissions` below only if the result named them, and then as a copy.
  const requiredPermissions = permissions ?? connection.oauth?.scopes;
  return {
    ok: false,
    ...PROVIDER_ACTION,
    reason: 'provider_authentication_required',
    recovery: createAuthorizationRecovery({
      state: 'reconnect',
      service,
      url,
      external,
      requiredPermissions,
    }),
    needsUserInput: true,
    needsLogin: true,
    externalLogin: external,
    loginService: service,
    provider: service,
    url,
    ...(permissions && { requiredPermissions: [...permissions] }),
    message: `Reconnect ${service} to continue. The saved authorization is no longer accepted, so ${BRAND_NAME} stopped without using browser or public-web fallback.`,
  };
}

/** The answer when the user has disconnected the app since. It stays true once they have connected it again. */
export function providerDisconnectedExecution(connection: NamedProvider): TaskExecution {
  const message = `${providerDisplayLabel(connection)} was disconnected, so nothing was sent. This can go on once it is connected again.`;
  // The message has to come after the spread to replace the one about reconnecting. `needsLogin`
  // stays true from there, which lets `providerPendingTask` keep the call that was proposed
  // before.
  return { ...providerReconnectExecution(connection), message };
}

/** The answer when the user has yet to sign in at the link. */
export function providerLoginExecution(
  connection: NamedProvider,
  { request, goal }: { readonly request: string; readonly goal?: PlannedGoal | null },
  { authorizationUrl: url, authorizationMode, userCode, permissions }: ProviderToolResult,
): TaskExecution {
  const service = providerDisplayLabel(connection);
  // A mode in the result decides alone, even against the connection's own setting. Only without
  // one does `externalAuthorization` count, and then only if it is exactly true.
  const external = authorizationMode
    ? authorizationMode === 'external'
    : connection.oauth?.externalAuthorization === true;
  // Only Google's servers name the permissions that they lack.
  const asked =
    permissions && googleWorkspaceAccessRequest(PROVIDER_ACTION.action, service, permissions, url);
  // Continues the sentence "Authorize … to access …" below, hence the leading space or comma. It
  // goes unused when the access request brings a message of its own.
  const how = userCode
    ? ` in ${external ? 'the opened browser' : `an ${BRAND_NAME} tab`}. Enter the verification code shown below, then return here.`
    : ', then return here to continue. Being signed in to the website does not grant this connection access.';
  // The pending task nested in this answer is made from the goal and the request alone. With an
  // empty execution it has neither a proposed call nor `connectionRequired`.
  return {
    ok: false,
    ...PROVIDER_ACTION,
    reason: 'provider_login_required',
    recovery: createAuthorizationRecovery({
      state: 'required',
      service,
      url,
      external,
      command: request,
      requiredPermissions: permissions ?? connection.oauth?.scopes,
    }),
    needsUserInput: true,
    needsLogin: true,
    externalLogin: external,
    ...(authorizationMode && { authorizationMode }),
    ...(userCode && { userCode: userCode.slice(0, 16) }),
    loginService: service,
    url,
    ...(asked && { requiredPermissions: asked.requiredPermissions }),
    message: asked?.message ?? `Authorize ${BRAND_NAME} to access ${service}${how}`,
    pendingTask: providerPendingTask({ planned: { goal }, message: request }, connection, {}),
  };
}

/** What the outcome of a call asks of the user. Null when it asks nothing. */
export function signInExecution(
  connection: NamedProvider,
  asked: Parameters<typeof providerLoginExecution>[1],
  outcome: ProviderToolResult,
): TaskExecution | null {
  const { reconnectRequired, unauthorized, authorizationUrl } = outcome;
  // Has to be tested before the link: an outcome with both `reconnectRequired` and an
  // `authorizationUrl` is a reconnect, which passes the same link on.
  if (reconnectRequired || unauthorized) return providerReconnectExecution(connection, outcome);
  return authorizationUrl ? providerLoginExecution(connection, asked, outcome) : null;
}

/** The answer when a provider that may only be read was asked for a change. */
export function providerManualActionExecution(connection: NamedProvider, summary: string): TaskExecution {
  const { id, label, websiteUrl = null } = connection;
  const isGoogleCloud = id?.startsWith('google_cloud');
  // Both variants are the middle of one sentence, placed between "This request could" and "if you
  // choose" below, so they start with a verb and end without a full stop.
  const message = isGoogleCloud
    ? 'change cloud data or configuration, so nothing was run. Perform the change yourself in Google Cloud Console'
    : `change data or configuration, so nothing was run. Perform the change yourself in ${label}`;
  // `needsUserInput` makes the turn wait instead of being blocked. The summary is cut to 1000
  // characters, and an empty one is replaced by a general phrase.
  return providerFailureExecution(
    connection,
    `${label} is strictly read-only in ${BRAND_NAME}. This request could ${message} if you choose.`,
    {
      reason: 'manual_action_required',
      needsUserInput: true,
      manualAction: {
        provider: label,
        summary: (summary || 'Complete the requested change').slice(0, 1000),
        websiteUrl,
      },
    },
  );
}
