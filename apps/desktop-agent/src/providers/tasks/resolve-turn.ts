// The way of a planned task to the app that serves it: which connection, whether it lets us in, and with which tools.

import { BRAND_NAME } from '#shared/brand-config.ts';
import { isOneOf, textOf } from '#shared/checks.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import type { ProviderToolResult } from '#shared/providers/tools.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import type { TaskExecution } from '#shared/turns/execution.ts';
import type { AgentTurnResult } from '#shared/turns/result.ts';
import { throwIfRequestCancelled } from '../../execution/request-cancellation.ts';
import { isAtlassianMcpConnection, jiraSiteOrigin, requestedJiraSite } from '../../integrations/contract.ts';
import { serviceAccessMessage } from '../../planner/website/service-access-message.ts';
import { runtimeLog } from '../../runtime/runtime-log.ts';
import { httpStatusOf, isExpiredMcpSessionError, mcpFailure } from '../client/failures.ts';
import { CALL_TIMEOUT_MS } from '../client/fetch-layers.ts';
import { providerDisplayLabel } from '../display-label.ts';
import { failureReason } from '../sites/connection-failures.ts';
import {
  accessGuide,
  apiProgramTurn,
  canContinueDelegatedBrowserTask,
  existingApiTurn,
  ifAvailable,
  isDocumentWriteHandoff,
  isUsersOwn,
  nativeTurn,
  resolveMissingMcpRoute,
  staysWithProvider,
  unavailableProviderExecution,
} from './missing-route.ts';
import {
  NO_OTHER_WAY,
  providerExecutionTurn,
  providerFailureExecution,
  providerFailureTurn,
  providerLoginExecution,
  providerManualActionExecution,
  providerReconnectExecution,
} from './records.ts';
import { listsSites } from './sequence/discovery-bindings.ts';
import { executeProviderSequence } from './sequence/run-sequence.ts';
import { checkpointAfterSteps, checkpointFor, parseCheckpoint } from './sequence/segment.ts';
import { runSingleTool } from './single-tool.ts';
import { asItIsNow } from './task-now.ts';
import type { ProviderTaskTools } from './task-tools.ts';
import { toolPolicyOf } from './tools/tool-policy.ts';
import type { ProviderTask, ProviderTurn } from './types.ts';

type Answer = AgentTurnResult | null;

const JIRA = { label: 'Jira' };

const RECONNECT_CATALOG_FAILURES = ['authorization_expired', 'authorization_denied'];

/** Why tools could not be listed, as it follows the provider's name. */
const CATALOG_FAILURES = new Map<unknown, string>([
  ['rate_limited', 'is temporarily rate-limited. Wait a moment, then try again.'],
  [
    'provider_access_restricted',
    "denied access. Check the app's repository permissions, installation, and organization approval, then connect again.",
  ],
  ['network', 'could not be reached. Check your connection, then try again.'],
  ['timeout', 'took too long to answer. Try again later.'],
  ['oauth_configuration_required', 'authorization is not configured for this build.'],
  ['invalid_login_response', 'returned an invalid authorization response. Connect again.'],
]);

/**
 * Has a connected app do what was planned. Null when none is meant or can do it: the caller then tries its next way.
 */
export async function resolveConnectedProviderTurn(
  tools: ProviderTaskTools,
  asked: ProviderTurn,
): Promise<Answer> {
  // A step of a longer task that has shown a call brings it along, whatever was done in between.
  const proposedCall = asked.planned.task?.proposedCall ?? asked.proposedCall;
  const turn = asItIsNow({ ...asked, proposedCall });
  const { goal, task } = turn.planned;
  const openHost = URL.parse(textOf(turn.activeUrl))?.hostname.replace(/^www\./, '');
  const service = textOf(goal?.service || task?.service || openHost).trim();
  if (!service || task?.providerRouteChoice === 'browser') return null;
  const isGoogleByBrowser = tools.env.ORVAN_GOOGLE_OAUTH_MODE?.trim().toLowerCase() === 'browser_fallback';
  if (isGoogleByBrowser && tools.directory.serviceUsesGoogleOAuth(service)) return null;
  const answer = await tools.billConnectedTask(() => findRoute(tools, turn, service));
  // Whoever tries again says the last words again, not those with which the task began.
  return answer && { ...answer, executableCommand: asked.userRequest || asked.message };
}

async function findRoute(tools: ProviderTaskTools, turn: ProviderTurn, service: string): Promise<Answer> {
  const { directory } = tools;
  const { planned, activeUrl } = turn;
  if (isDocumentWriteHandoff(planned) && !staysWithProvider(planned) && !turn.readOnly) {
    const native = await nativeTurn(tools, turn, await accessGuide(tools, service));
    if (native) return native;
  }

  const found = await directory.discoverProviderConnection(service, { activeUrl }).catch(() => null);
  const connection = found && directory.withReviewedProviderCapabilities(found);
  const isJira =
    tools.programs().dynamicApiConnectionMetadata(planned.mcpRequestedService || service)?.id === 'jira';
  const site = isJira || isAtlassianMcpConnection(connection) ? requestedJiraSite(planned, activeUrl) : null;
  const jiraAnswer =
    (!site && (await listJiraProjects(tools, turn, service))) ||
    (isJira && (site || !isUsersOwn(connection)) && (await useJiraToken(tools, turn, site)));
  if (jiraAnswer) return jiraAnswer;

  if (!connection) return resolveMissingMcpRoute(tools, turn, service, null);
  if (site && !listsSites(connection.reviewedCapabilities?.resourceDiscovery)) {
    return providerFailureTurn(
      connection,
      turn,
      'This connection cannot verify access to the requested Jira site. Connect that site or save its API credentials before trying again.',
    );
  }
  return askConnection(tools, turn, { service, connection, site });
}

/**
 * Does a task with the saved Jira token. That serves reads on its own site, and on no other. A task that
 * names no site is for the one that the user saved: it may have waited for just that.
 */
async function useJiraToken(
  tools: ProviderTaskTools,
  turn: ProviderTurn,
  site: string | null,
): Promise<Answer> {
  if (staysWithProvider(turn.planned) || (site && turn.planned.goal?.effect !== 'read')) return null;
  const credential = await tools.readJiraCredential().catch(() => null);
  if (!credential) return null;
  const own = jiraSiteOrigin(credential.siteUrl);
  if (site && own !== site) return null;
  return apiProgramTurn(tools, turn, JIRA, { service: 'jira', activeUrl: own, credential });
}

async function listJiraProjects(
  { jira }: ProviderTaskTools,
  turn: ProviderTurn,
  service: string,
): Promise<Answer> {
  const action = actionFrom(turn.planned.goal?.operation || turn.planned.task?.action);
  if (action !== 'list_jira_projects' || !/jira|atlassian/i.test(service)) return null;
  const listing = await jira()
    .listJiraProjects({ route: 'mcp', source: 'provider_mcp', provider: 'jira' })
    .catch(() => null);
  return (
    listing && providerExecutionTurn(JIRA, turn, { ...listing, action, source: listing.source || 'jira_mcp' })
  );
}

async function askConnection(
  tools: ProviderTaskTools,
  turn: ProviderTurn,
  { service, connection, site }: { service: string; connection: ProviderConnection; site: string | null },
): Promise<Answer> {
  const { planned, message } = turn;
  const effect = planned.goal?.effect;
  const label = providerDisplayLabel(connection);
  const isRetained = Boolean(planned.task?.providerSequence);
  const mayFallBack = turn.allowUnavailableFallback === true && !isUsersOwn(connection) && !isRetained;
  const isWorkspace = tools.google().isGoogleWorkspaceMcpConnection(connection);
  const answerWith = (execution: TaskExecution) => providerExecutionTurn(connection, turn, execution);
  const elsewhere = () => resolveMissingMcpRoute(tools, turn, service, connection);
  const browserCanContinue = () => canContinueDelegatedBrowserTask(tools, turn, connection);

  if (isWorkspace && (await tools.googleWorkspaceApisDisabled())) return null;
  if (isWorkspace && mayFallBack && prefersGoogleApi()) {
    const read = await apiProgramTurn(tools, turn, connection, { service, existingAccessOnly: true });
    if (read) return read;
  }
  if (connection.configurationError) return browserCanContinue() ? elsewhere() : notConfigured();
  if (connection.accessMode === 'read_only' && effect !== 'read') {
    const summary = planned.goal?.outcome || planned.task?.description || message;
    return mayFallBack ? elsewhere() : answerWith(providerManualActionExecution(connection, summary));
  }

  const { listing, error } = await listTools(tools, turn, connection);
  const needsSignIn =
    listing && (listing.authorizationUrl || listing.unauthorized || listing.reconnectRequired);
  if (isWorkspace && mayFallBack && (!listing || listing.unavailable) && !needsSignIn) {
    const program = ifAvailable(await apiProgramTurn(tools, turn, connection, { service: connection.id }));
    if (program || browserCanContinue()) return program;
  }
  if (!listing) return notListed(error);
  if (needsSignIn) return signIn(listing);
  if (!listing.tools?.length && mayFallBack) return elsewhere();
  await noteSignIn(tools, connection);
  const answer = await useTools(listing.tools ?? [], listing.aboutApp);
  return browserCanContinue() ? ifAvailable(answer) : answer;

  function prefersGoogleApi(): boolean {
    if (effect !== 'read' || staysWithProvider(planned)) return false;
    const { preferAuthorizedApiReads, genericRouteOrder } = tools.requireRoutingPolicy();
    const isKnown = tools.programs().dynamicApiConnectionMetadata(service) !== null;
    return preferAuthorizedApiReads === true && genericRouteOrder.includes('connected_api') && isKnown;
  }

  async function notConfigured(): Promise<Answer> {
    const guide = await accessGuide(tools, service);
    const why = `The ${connection.label} connection is unavailable in this build. The ${BRAND_NAME} team needs to finish its configuration.`;
    const advice = guide
      ? `\n\n${serviceAccessMessage(guide)}\n\nYour task is paused.`
      : ' You can use the website instead, or check the connection after setup is complete.';
    return answerWith(
      providerFailureExecution(connection, `${why}${advice} No destination changes have been made.`, {
        reason: 'provider_connection_required',
        connectionFailureReason: 'oauth_configuration_required',
        needsUserInput: true,
        browserFallbackAvailable: !isRetained,
        ...(guide && { accessGuide: guide, accessObservation: why }),
      }),
    );
  }

  async function notListed(error: unknown): Promise<Answer> {
    const { code, mcpFailureReason: reason } = mcpFailure(error);
    if (isWorkspace && code === 'GOOGLE_WORKSPACE_MCP_ACCESS_DENIED')
      return answerWith(googleSetup(connection));
    if (isOneOf(reason, RECONNECT_CATALOG_FAILURES))
      return answerWith(providerReconnectExecution(connection));
    if (mayFallBack) return elsewhere();
    const status = httpStatusOf(error);
    const otherwise =
      status >= 500
        ? `answered with an error (HTTP ${status}). Try again later.`
        : 'could not verify its available tools.';
    const why = CATALOG_FAILURES.get(failureReason(error)) ?? otherwise;
    const message = `${label} ${why} ${NO_OTHER_WAY}`;
    // What is only read out of an error is good for words, not for sending the task on to the website.
    if (!CATALOG_FAILURES.has(reason)) return providerFailureTurn(connection, turn, message);
    return answerWith(
      providerFailureExecution(connection, message, {
        reason: 'provider_access_unavailable',
        needsUserInput: true,
        accessFailure: { stage: 'catalog', reason: textOf(reason) },
      }),
    );
  }

  async function signIn(listing: ProviderToolResult): Promise<Answer> {
    const saved = staysWithProvider(planned) ? null : await existingApiTurn(tools, turn, service);
    if (saved) return saved;
    return answerWith(
      listing.reconnectRequired || !listing.authorizationUrl
        ? providerReconnectExecution(connection, listing)
        : providerLoginExecution(connection, { request: message, goal: planned.goal }, listing),
    );
  }

  async function useTools(listed: ProviderTask['tools'], aboutApp?: string): Promise<Answer> {
    const policy = toolPolicyOf(connection, tools.productPolicy);
    const onlyReads = turn.readOnly || connection.accessMode === 'read_only';
    const usable = listed.filter(
      (tool) => tool.name !== connection.setupTool && (!onlyReads || policy.providerHasReadOperations(tool)),
    );
    const task = { ...turn, connection, tools: usable, aboutApp, requestedSiteOrigin: site };
    const takeSteps = () =>
      executeProviderSequence(
        tools,
        task,
        checkpointFor(
          label,
          isRetained || effect === 'read'
            ? parseCheckpoint(planned.task?.providerSequence)
            : checkpointAfterSteps(turn.approvedCalls),
        ),
      );
    if (site || isRetained || policy.providerNeedsMultipleTools(usable, effect)) {
      const execution = await takeSteps();
      return mayFallBack && unavailableProviderExecution(execution) ? elsewhere() : answerWith(execution);
    }

    const single = await runSingleTool(tools, task);
    if (single === 'unfit') return answerWith(await takeSteps());
    if (single)
      return single.isFailedRead && browserCanContinue() ? elsewhere() : answerWith(single.execution);
    if (mayFallBack) return elsewhere();
    // The app's only tool may have to be called more than once.
    if (usable.length > 0 && !turn.readOnly) return answerWith(await takeSteps());
    const action = effect === 'read' ? 'a read-only action' : 'an action';
    return providerFailureTurn(
      connection,
      turn,
      `${label} did not expose ${action} that exactly matched this request. ${NO_OTHER_WAY}`,
    );
  }
}

async function listTools(
  { client }: ProviderTaskTools,
  { planned, redirectUrl, allowUnavailableFallback }: ProviderTurn,
  connection: ProviderConnection,
): Promise<{ listing?: ProviderToolResult; error?: unknown }> {
  const list = () =>
    client.listProviderTools(connection, {
      redirectUrl,
      allowUnavailableFallback,
      // Another task may be waiting for a long answer.
      queueTimeoutMs: CALL_TIMEOUT_MS,
      requestedEffect: planned.goal?.effect,
      startAuthorization: connection.oauth?.grantType === 'device_code',
    });
  try {
    // Servers end idle sessions. The client has dropped that one, so the second listing begins a new one.
    const listing = await list().catch((error) => {
      if (!isExpiredMcpSessionError(error)) throw error;
      return list();
    });
    return { listing };
  } catch (error) {
    throwIfRequestCancelled();
    const { mcpFailureReason: reason, status } = mcpFailure(error);
    const line = {
      event: 'provider_catalog_failed',
      provider: connection.id.slice(0, 80),
      reason: CATALOG_FAILURES.has(reason) || isOneOf(reason, RECONNECT_CATALOG_FAILURES) ? reason : null,
      status: typeof status === 'number' ? status : null,
    };
    runtimeLog.event(line, 'warn');
    return { error };
  }
}

/**
 * Notes how a sign-in stands that began in a task. Nobody polls it, so the site's record would go on saying
 * that one is needed or failed.
 */
async function noteSignIn({ sites }: ProviderTaskTools, connection: ProviderConnection): Promise<void> {
  const { state, domain, connectionId } = connection;
  if (!isOneOf(state, ['needs_login', 'awaiting_login', 'error'])) return;
  // A mere look at the status leaves a failure as it is.
  const look = state === 'error' ? sites.continueAuthorization : sites.status;
  await look(`https://${domain}`, connectionId).catch(() => {});
}

function googleSetup(connection: ProviderConnection): TaskExecution {
  const url = `https://console.cloud.google.com/apis/library/${new URL(connection.endpoint).hostname}`;
  return providerFailureExecution(
    connection,
    `${providerDisplayLabel(connection)} MCP access was denied by Google (403). The Google Cloud project needs access to Google's Workspace MCP service before this task can continue. No changes were made. A project administrator can review the MCP service setup below, including Developer Preview access.`,
    {
      reason: 'provider_setup_required',
      needsUserInput: true,
      connectionSetup: { label: 'Open Google Cloud setup', url },
    },
  );
}
