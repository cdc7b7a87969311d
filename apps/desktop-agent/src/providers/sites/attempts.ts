// One attempt to bring a site's stored record in line with its server: list the tools, and if need be ask for a
// sign-in. Whatever the server does ends in a state of the record, never in a thrown error.
import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';

import { isOneOf, textOf, withoutAbsent } from '#shared/checks.ts';
import {
  providerConnectionState,
  type SiteMcpConnection,
  type WrittenConnectionState,
} from '#shared/providers/connection.ts';
import { labelWithoutAddress } from '#shared/providers/namesakes.ts';
import type { SiteMcpConnectionStatus } from '#shared/providers/site-access.ts';
import type { ProviderToolDescriptor, ProviderToolResult, SignInLink } from '#shared/providers/tools.ts';
import { mcpFailure } from '../client/failures.ts';
import { entryOf } from '../keyed-store.ts';
import { AUTHORIZATION_TTL_MS } from '../oauth/sign-ins.ts';
import type { ProviderDirectory, ProviderToolClient, SiteMcpStore } from '../types.ts';
import {
  deservesCleanRetry,
  FAILURE_MESSAGES,
  type FailureReason,
  isSecureStorageFailure,
  REFUSED_UNSIGNED,
  refusesTransport,
  SETUP_FAILURES,
  type SiteMcpConnectionFailure,
  siteMcpConnectionFailure,
  type VerificationStage,
} from './connection-failures.ts';
import { isNameOfAnother, nameWithDomain } from './server-names.ts';
import {
  hasToolLoginProtocol,
  LOGIN_TOOL,
  PROBE_TOOL,
  profileProbeSucceeded,
  publicAuthorizationUrl,
  toolLoginUrl,
} from './tool-login.ts';

type Change = Partial<SiteMcpConnection>;
type Status = SiteMcpConnectionStatus;

export interface AttemptOptions {
  readonly redirectUrl: string;
  readonly store: SiteMcpStore;
  readonly client: ProviderToolClient;
  readonly directory: ProviderDirectory;
  readonly onFailure: (failure: SiteMcpConnectionFailure) => void;
  readonly now?: () => number;
}

interface Attempt {
  /** As last saved. */
  record: SiteMcpConnection;
  stage: VerificationStage;
  /** The user asked to connect, so a new sign-in may begin. A mere look at the status begins none. */
  readonly mayStart: boolean;
}

/** The fields of every state but "connected". */
export function inactive(state: WrittenConnectionState) {
  return {
    state,
    error: null,
    failureReason: null,
    tools: [],
    toolCount: 0,
    verifiedAt: null,
  } satisfies Change;
}

export function failed(
  failureReason: FailureReason,
  error: string = FAILURE_MESSAGES[failureReason],
): Change {
  return { ...inactive('error'), failureReason, error };
}

export function statusOf(record: SiteMcpConnection): Status {
  const { connectionId: serverId, attemptId = null, label, state, error, failureReason = null } = record;
  const lifecycleState = providerConnectionState(record);
  const tools = (lifecycleState === 'connected' && record.tools) || [];
  const trouble = lifecycleState === 'error' &&
    error && { error, failureReason, retryable: !isOneOf(failureReason, SETUP_FAILURES) };
  return { serverId, attemptId, label, state, lifecycleState, toolCount: tools.length, tools, ...trouble };
}

export function createAttempts({
  redirectUrl,
  store,
  client,
  directory,
  onFailure,
  now = Date.now,
}: AttemptOptions) {
  /** What login tools have given. Asking such a tool again would end the sign-in under way. */
  const loginLinks = new Map<string, { readonly authorizationUrl: string; readonly expiresAt: number }>();

  /** Saves a change of the record. A poll that finds nothing new writes nothing. */
  async function save(record: SiteMcpConnection, change: Change): Promise<SiteMcpConnection> {
    const stored = entryOf(await store.siteMcpConnections(), record.connectionId);
    if (stored && isDeepStrictEqual(stored, { ...stored, ...change })) return stored;
    return store.saveSiteMcpConnection({ ...record, ...change });
  }

  async function settle(attempt: Attempt, change: Change, link: SignInLink = {}): Promise<Status> {
    attempt.record = await save(attempt.record, change);
    return { ...statusOf(attempt.record), ...withoutAbsent(link) };
  }

  function bindToReviewedProvider(record: SiteMcpConnection): Promise<SiteMcpConnection> {
    return save(record, directory.withReviewedProviderConfiguration(record));
  }

  async function run(record: SiteMcpConnection, mayStart: boolean): Promise<Status> {
    const attempt: Attempt = { record: await bindToReviewedProvider(record), stage: 'list_tools', mayStart };
    const { configurationError } = attempt.record;
    if (configurationError)
      return settle(attempt, failed('oauth_configuration_required', configurationError));
    return verify(attempt)
      .catch((error) => verifyOverOther(attempt, error))
      .catch((error) => retryCleanly(attempt, error))
      .catch((error) => giveUp(attempt, error));
  }

  async function verify(attempt: Attempt): Promise<Status> {
    const { record, mayStart } = attempt;
    attempt.stage = 'list_tools';
    const listing = await client.listProviderTools(record, { redirectUrl, startAuthorization: mayStart });
    if (listing.reconnectRequired || listing.unauthorized) {
      const link = publicAuthorizationUrl(listing.authorizationUrl);
      // A server with a sign-in gives its link to whoever connects for the first time.
      if (mayStart && !link && !listing.reconnectRequired)
        return settle(attempt, failed('credential_required'));
      const state =
        link && (mayStart || record.state === 'awaiting_login') ? 'awaiting_login' : 'needs_login';
      return settle(attempt, inactive(state), signInLink(listing, mayStart ? link : undefined));
    }
    if (listing.authorizationUrl) return awaitOAuth(attempt, listing);

    const { tools = [] } = listing;
    if (tools.length === 0) throw new Error('The server did not expose any tools.');
    if (hasToolLoginProtocol(tools))
      return (await awaitToolLogin(attempt)) ?? saveToolCatalog(attempt, tools, listing.server?.name);
    if (tools.some(({ name }) => name === LOGIN_TOOL))
      throw new Error("This server's sign-in method is not supported yet.");
    return saveToolCatalog(attempt, tools, listing.server?.name);
  }

  async function awaitOAuth(attempt: Attempt, listing: ProviderToolResult): Promise<Status> {
    const link = publicAuthorizationUrl(listing.authorizationUrl);
    if (!link) throw new Error('The provider returned an invalid sign-in link.');
    return settle(
      attempt,
      { ...inactive('awaiting_login'), authMode: 'oauth' },
      signInLink(listing, attempt.mayStart ? link : undefined),
    );
  }

  /** Waits for the user to sign in by the server's tools. Null when it knows them already. */
  async function awaitToolLogin(attempt: Attempt): Promise<Status | null> {
    attempt.stage = 'save_login_protocol';
    await settle(attempt, {
      authMode: 'tool_login',
      setupTool: LOGIN_TOOL,
      probeTool: PROBE_TOOL,
      readOnlyTools: [PROBE_TOOL],
    });
    const { record } = attempt;
    attempt.stage = 'probe_profile';
    if (
      profileProbeSucceeded(
        await client.callProviderTool(record, PROBE_TOOL, {}, { redirectUrl, readOnly: true }),
      )
    )
      return null;
    if (!attempt.mayStart) {
      return settle(
        attempt,
        inactive(
          record.state === 'awaiting_login' && !isPastSignInWindow(record) ? 'awaiting_login' : 'needs_login',
        ),
      );
    }

    attempt.stage = 'start_login';
    const { result } = await client.callProviderTool(record, LOGIN_TOOL, {}, { redirectUrl });
    attempt.stage = 'validate_login_url';
    const authorizationUrl = toolLoginUrl(result, record);
    if (!authorizationUrl) throw new Error('The server could not start sign-in. Try connecting again.');
    loginLinks.set(record.connectionId, { authorizationUrl, expiresAt: now() + AUTHORIZATION_TTL_MS });
    return settle(attempt, inactive('awaiting_login'), { authorizationUrl });
  }

  async function saveToolCatalog(
    attempt: Attempt,
    listed: readonly ProviderToolDescriptor[],
    serverName = '',
  ): Promise<Status> {
    attempt.stage = 'save_tool_catalog';
    const tools = listed
      .filter(({ name }) => name !== LOGIN_TOOL)
      .map(({ name, title, description }) => ({
        name,
        title: title || name,
        description: description.slice(0, 600),
      }));
    forgetLoginLink(attempt.record);
    return settle(attempt, {
      ...(await nameInPlaceOfAddress(attempt.record, serverName)),
      state: 'connected',
      tools,
      toolCount: tools.length,
      error: null,
      failureReason: null,
      verifiedAt: now(),
    });
  }

  /** A name in place of an address. The second server of a site is called by that, until it says its name. */
  async function nameInPlaceOfAddress(record: SiteMcpConnection, name: string): Promise<Change> {
    const { connectionId, endpoint, domain, aliases } = record;
    const label = nameWithDomain(name, domain);
    if (!label || labelWithoutAddress(record.label) !== new URL(endpoint).hostname) return {};
    const { [connectionId]: _own, ...others } = await store.siteMcpConnections();
    return { label, aliases: isNameOfAnother(name, Object.values(others)) ? aliases : [...aliases, name] };
  }

  /**
   * Tries the other transport. Of a typed address nobody knows which it is, and a listing may be older than
   * its server. The other one is kept with the first state that it brings about.
   */
  async function verifyOverOther(attempt: Attempt, error: unknown): Promise<Status> {
    const { record } = attempt;
    if (!refusesTransport(error)) throw error;
    attempt.record = { ...record, transport: record.transport === 'sse' ? 'streamable-http' : 'sse' };
    try {
      return await verify(attempt);
    } catch {
      attempt.record = record;
      throw error;
    }
  }

  async function retryCleanly(attempt: Attempt, error: unknown): Promise<Status> {
    const failure = classify(attempt, error);
    if (!deservesCleanRetry(failure)) throw error;
    const { record } = attempt;
    // A login through tools lives in the server's session, so that is kept for as long as the server has it.
    if (record.authMode === 'tool_login' && failure.reason !== 'session_expired') {
      await client.closeProviderSession(record);
    } else {
      await client.resetProviderSession(record);
      forgetLoginLink(record);
      await settle(attempt, inactive('connecting'));
    }
    return verify(attempt);
  }

  async function giveUp(attempt: Attempt, error: unknown): Promise<Status> {
    if (isSecureStorageFailure(error)) throw error;
    const failure = classify(attempt, error);
    const hadNoSignIn =
      failure.reason === 'authentication' &&
      !attempt.record.authMode &&
      !(await client.hasProviderAuthorization(attempt.record));
    const status = await settle(attempt, failed(failure.reason, hadNoSignIn ? REFUSED_UNSIGNED : undefined));
    onFailure(failure);
    const { movedTo } = mcpFailure(error);
    return movedTo ? { ...status, movedTo: textOf(movedTo) } : status;
  }

  async function restart(known: SiteMcpConnection): Promise<Status> {
    const bound = await bindToReviewedProvider(known);
    if (bound.configurationError) return run(bound, true);
    forgetLoginLink(bound);
    const signsInByTool = bound.authMode === 'tool_login';
    if (signsInByTool && bound.failureReason === 'authorization_failed')
      await client.resetProviderSession(bound);
    const record = await save(bound, newApproval());
    if (signsInByTool) return run(record, true);

    const attempt: Attempt = { record, stage: 'unknown', mayStart: true };
    try {
      const outcome = await client.restartProviderAuthorization(record, { redirectUrl });
      return await (outcome.authorizationUrl ? awaitOAuth(attempt, outcome) : run(record, true));
    } catch (error) {
      return giveUp(attempt, error);
    }
  }

  /** The state of a new attempt. Its new id fences off whatever still runs for the one before. */
  function newApproval() {
    return { ...inactive('connecting'), approvedAt: now(), attemptId: randomUUID() };
  }

  function isPastSignInWindow({ approvedAt }: SiteMcpConnection): boolean {
    return now() - (approvedAt ?? 0) > AUTHORIZATION_TTL_MS;
  }

  function forgetLoginLink({ connectionId }: SiteMcpConnection): void {
    loginLinks.delete(connectionId);
  }

  function loginLink({ connectionId }: SiteMcpConnection): string | undefined {
    const link = loginLinks.get(connectionId);
    return link && link.expiresAt > now() ? link.authorizationUrl : undefined;
  }

  return Object.freeze({ save, run, restart, newApproval, isPastSignInWindow, loginLink, forgetLoginLink });
}

function classify(
  { record: { endpoint }, stage, mayStart }: Attempt,
  error: unknown,
): SiteMcpConnectionFailure {
  return siteMcpConnectionFailure(error, { endpoint, stage, operation: mayStart ? 'connect' : 'status' });
}

function signInLink(
  { authorizationMode, userCode, authorizationExpiresAt }: SignInLink,
  authorizationUrl: string | undefined,
): SignInLink {
  return { authorizationUrl, authorizationMode, userCode, authorizationExpiresAt };
}
