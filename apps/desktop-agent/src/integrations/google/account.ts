// The one Google account of a profile: signing in, keeping its grant usable, and letting it go.
import { randomBytes } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';

import { createFileQueue } from '#common/storage/file-queue.ts';
import { textOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type {
  GoogleAuthorizationStart,
  GoogleAuthorizationStatus,
  GooglePermission,
  GoogleRefusal,
  GoogleStatus,
} from '#shared/integrations/google.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { NextAction } from '#shared/turns/execution.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import type { Credentials } from '../../hosted/credentials/credentials.ts';
import { GOOGLE } from './addresses.ts';
import {
  GOOGLE_CALENDAR_NOT_CONFIGURED,
  GOOGLE_WORKSPACE_DISABLED,
  type GoogleOAuthConfig,
  googleCalendarOAuthConfig,
  googleCalendarRedirectUri,
} from './oauth-config.ts';
import {
  googleWorkspaceGrantedPermissions,
  googleWorkspaceHasPermissions,
  googleWorkspaceScope,
  normalizeGoogleWorkspacePermissions,
} from './permissions.ts';
import { type GoogleReply, type GoogleRequest, requestGoogle } from './request.ts';
import {
  type AuthorizationRequest,
  authorizationAddress,
  exchangeCode,
  type GoogleGrant,
  refreshGrant,
  revokeToken,
} from './tokens.ts';

/**
 * The account serves Calendar, Gmail, Drive and all other Google apps alike. Members that are named after Calendar or
 * Workspace are about the whole account, too.
 */
export interface GoogleAccount {
  /** As it is now: the person may switch it at any time. */
  config(): GoogleOAuthConfig;
  googleWorkspaceApisDisabled(): boolean;
  /** Null also when it cannot be read. */
  readGrant(): Promise<GoogleGrant | null>;
  /** The address of the connected account. */
  connectedEmail(): Promise<string | null>;
  googleCalendarApiStatus(): Promise<GoogleStatus>;

  /** Begins a sign-in, in place of one that is under way. */
  startGoogleCalendarAuthorization(permissions?: unknown): Promise<GoogleAuthorizationStart>;
  /** Gives the sign-in that waits for the same permissions already, for whoever asks again and again. */
  continueGoogleAuthorization(permissions: readonly GooglePermission[]): Promise<GoogleAuthorizationStart>;
  /** A new sign-in, as the members by which a result leads to it. */
  offerSignIn(permissions: readonly GooglePermission[], message: string): Promise<SignInOffer>;
  finishGoogleCalendarAuthorization(callback: URLSearchParams): Promise<AuthorizationEnd>;
  cancelGoogleWorkspaceAuthorization(): { readonly ok: true; readonly cancelled: true };
  /** Forgets the grant. At Google it stays valid. */
  disconnectGoogleWorkspaceConnection(): Promise<{ ok: true; connected: false; revokeUrl: string }>;
  /**
   * If a token is stored, Google has to confirm first. Without that, a refusal comes back and the
   * grant stays.
   */
  revokeGoogleWorkspaceConnection(): Promise<{ ok: true; connected: false; revoked: true } | GoogleRefusal>;

  /** A token for what is needed. It is refreshed at most once. An outage of Google's is thrown. */
  googleWorkspaceAccessToken(need: AccessNeed): Promise<Access>;
  /** A request with the grant's token. After a 401 it is sent once more, with a new one. */
  request(need: AccessNeed, address: string, request?: GoogleRequest): Promise<GoogleReply | AccessFailure>;
}

export interface AccessNeed {
  readonly permissions: readonly GooglePermission[];
  /**
   * Drops the demand for a known account address, which permissions outside READ_PERMISSIONS
   * otherwise make.
   */
  readonly readOnly?: boolean;
  /** The account that the user reviewed the work for. */
  readonly expectedAccountEmail?: string | null;
  readonly forceRefresh?: boolean;
}

export type Access = { readonly ok: true; readonly value: string } | AccessFailure;

/**
 * Returned, not thrown, so that the caller can lead the person to a sign-in. `reason` must stay
 * present: isAccessFailure tells a failure from a reply by that key alone.
 */
export interface AccessFailure {
  readonly ok: false;
  readonly reason: Reason;
  readonly message?: string;
  readonly needsLogin?: true;
  readonly needsUserInput?: true;
  readonly permissions?: readonly GooglePermission[];
  readonly nextActions?: NextAction[];
}

export interface SignInOffer {
  readonly needsLogin: true;
  readonly needsUserInput: true;
  readonly url: string | null;
  readonly message: string;
}

type AuthorizationEnd =
  | {
      readonly ok: true;
      readonly connected: true;
      readonly scope: string | null;
      readonly email: string | null;
    }
  | { readonly ok: false; readonly cancelled: boolean; readonly message: string };

/** The last sign-in. A new one is a new record, so whoever waited compares. */
interface Authorization {
  readonly status: GoogleAuthorizationStatus;
  readonly permissions: readonly GooglePermission[];
  readonly expiresAt?: number;
  /** Until its one callback has come. */
  request?: AuthorizationRequest & { readonly address: string };
}

export interface GoogleAccountOptions {
  readonly rootDir: string;
  readonly serverOrigin: string;
  readonly env: EnvironmentVariables;
  readonly credentials: Pick<Credentials, `${'get' | 'save' | 'delete'}GoogleWorkspaceOAuthCredential`>;
  /** Told of a new grant: what was read with the earlier one may be another account's. */
  readonly onGrantChanged: () => Promise<void>;
  /** Told when Google refuses the grant: whatever shows the account as connected is wrong from now on. */
  readonly onGrantRefused: () => void;
}

const AUTHORIZATION_TTL_MS = 10 * 60_000;
/**
 * A stored token must have more than this left. One with 45 seconds to go is refreshed, one with
 * 90 is handed out as it is.
 */
const TOKEN_MARGIN_MS = 60_000;
/**
 * A need made up of these alone is met by a grant with no known address. One permission outside
 * the list demands the address, unless the need is `readOnly`.
 */
const READ_PERMISSIONS: readonly GooglePermission[] = ['calendar_read', 'drive', 'sheets', 'gmail_read'];

const ACCOUNT_CHANGED: AccessFailure = {
  ok: false,
  reason: 'google_workspace_account_changed',
  needsUserInput: true,
  message:
    'The connected Google account changed after review. Prepare and approve this action again for the current account. Nothing else was changed.',
  nextActions: [{ label: 'Prepare it again', command: 'Prepare it again', risk: 'draft' }],
};

/** Why what was approved is shown again. */
export const otherAccountNote = (accountEmail: string | null) =>
  `The connected Google account has changed: this would now go out from ${accountEmail ?? 'that one'}.`;

/**
 * Holds as long as no GoogleReply has a member named `reason`. Testing `ok` would not do, since a
 * reply carries that too.
 */
export const isAccessFailure = (reply: GoogleReply | AccessFailure): reply is AccessFailure =>
  'reason' in reply;

/**
 * The state lives in this closure: `authorization` is the sign-in, `revision` and `isGrantRefused`
 * describe the stored grant. Work that awaits something notes the record or the number beforehand
 * and compares afterwards, because a cancel, a new sign-in or a disconnection may run in between.
 * New code that awaits before it writes needs the same check.
 */
export function createGoogleAccount(options: GoogleAccountOptions): GoogleAccount {
  const { rootDir, env, credentials, onGrantChanged, onGrantRefused } = options;
  const redirectUri = googleCalendarRedirectUri({ origin: options.serverOrigin });
  const transitions = createFileQueue();
  let authorization: Authorization = { status: 'idle', permissions: [] };
  /**
   * A number that rises with every new grant and every disconnection; a refresh of an older one changes
   * nothing.
   */
  let revision = 0;
  /**
   * Whether Google no longer takes the stored grant for what it was. Only a new one ends that, not a sign-in
   * that is begun.
   */
  let isGrantRefused = false;

  const config = () => googleCalendarOAuthConfig(env, rootDir);
  // Rejects if the store cannot be read. revoke relies on that, since a failed read must not pass
  // for having no grant.
  const storedGrant = () => credentials.getGoogleWorkspaceOAuthCredential() as Promise<GoogleGrant | null>;
  const readGrant = () => storedGrant().catch(() => null);
  // The saves and deletes of the credential all run under this one key. A check that guards a
  // write belongs inside `work`, where it is made when the turn comes.
  const withCredentialTransition = <Result>(work: () => Promise<Result>) => transitions.run('grant', work);

  // Puts a new record in place, without `request` and `expiresAt`. That ends the wait for a
  // callback, and whoever still holds the earlier record fails in requireCurrent. The permissions
  // are carried over, so that status can show what was asked for.
  function settle(status: GoogleAuthorizationStatus, { permissions } = authorization): void {
    authorization = { status, permissions };
  }

  // No timer runs; the time is looked at when a sign-in is continued, finished or shown. Once the
  // callback has been taken there is no `request`, so a slow code exchange does not expire here.
  function expireAuthorization(): void {
    if (authorization.request && Number(authorization.expiresAt) < Date.now()) settle('expired');
  }

  function requireCurrent(mine: Authorization): void {
    if (authorization !== mine) throw new Error('This Google authorization request was cancelled.');
  }

  async function start(requested?: unknown): Promise<GoogleAuthorizationStart> {
    const current = config();
    if (!current.betaEnabled) return GOOGLE_WORKSPACE_DISABLED;
    if (!current.configured) return { ...GOOGLE_CALENDAR_NOT_CONFIGURED, configured: false };
    const permissions = normalizeGoogleWorkspacePermissions(requested);
    if (permissions.length === 0) {
      return {
        ok: false,
        reason: 'google_permissions_required',
        message: 'Select at least one Google permission.',
      };
    }
    const mine: Authorization = {
      status: 'authorizing',
      permissions,
      expiresAt: Date.now() + AUTHORIZATION_TTL_MS,
    };
    // In place before the first await. Of two overlapping starts the later one owns the record,
    // and the earlier one throws when its read returns.
    authorization = mine;
    const existing = await readGrant();
    requireCurrent(mine);
    const random = (bytes: number) => randomBytes(bytes).toString('base64url');
    // In base64url 24 bytes give 32 characters and 48 bytes give 64, within the 43 to 128 that
    // PKCE allows for a verifier. `state` is what finish compares with the callback.
    const secrets = { state: random(24), nonce: random(24), verifier: random(48) };
    // `config` is kept with the request, so the exchange of the code gets the client that the
    // sign-in began with, even if the configuration has been switched since.
    const request = {
      ...secrets,
      config: current,
      redirectUri,
      scope: googleWorkspaceScope(permissions, existing),
    };
    const address = authorizationAddress(request, existing?.email);
    // Written into the same record, since `mine` must stay the current one. From here on finish
    // accepts a callback and continueOrStart can give the address again.
    mine.request = { ...request, address };
    return { ok: true, authorizationUrl: address, permissions };
  }

  async function continueOrStart(wanted: readonly GooglePermission[]): Promise<GoogleAuthorizationStart> {
    expireAuthorization();
    const { request, permissions } = authorization;
    // The order counts: ['drive', 'sheets'] does not equal ['sheets', 'drive'] and would begin a
    // new sign-in. start has normalized the waiting list, so `wanted` should come in that form as
    // well.
    return request && isDeepStrictEqual(permissions, wanted)
      ? { ok: true, authorizationUrl: request.address, permissions }
      : start(wanted);
  }

  async function finish(callback: URLSearchParams): Promise<AuthorizationEnd> {
    if (!config().betaEnabled) throw new Error('Google account API authorization is currently disabled.');
    expireAuthorization();
    const mine = authorization;
    const { request } = mine;
    // A callback with a foreign or missing state leaves the waiting sign-in untouched. One that
    // comes after the ten minutes ends here too, since expireAuthorization has then removed
    // `request`.
    if (!request || request.state !== callback.get('state')) {
      throw codedError(
        'GOOGLE_AUTHORIZATION_RESTART_REQUIRED',
        'This Google authorization request is no longer active. Start a new connection from the app.',
      );
    }
    // Taken out before anything is awaited, so a second callback with the same state finds no
    // request. The record itself stays current, and a cancel during the exchange can still be
    // noticed.
    mine.request = undefined;
    const error = callback.get('error');
    if (error) return declined(error === 'access_denied');
    try {
      const code = callback.get('code');
      if (!code) throw new Error('Google did not return an authorization code.');
      const grant = await exchangeCode(request, code);
      await withCredentialTransition(() => adopt(grant, mine));
      await onGrantChanged();
      return { ok: true, connected: true, scope: grant.scope, email: grant.email };
    } catch (failure) {
      // If a cancel or a newer sign-in has replaced the record, its status stands. So does
      // 'connected', which adopt has already set when only onGrantChanged fails.
      if (authorization === mine) settle('failed');
      throw failure;
    }
  }

  function declined(cancelled: boolean): AuthorizationEnd {
    settle(cancelled ? 'cancelled' : 'failed');
    const message = cancelled
      ? 'Google authorization was cancelled. Existing access was kept.'
      : 'Google authorization could not finish. Try connecting again.';
    return { ok: false, cancelled, message };
  }

  // Has to run inside withCredentialTransition. The earlier grant is read there, at its turn,
  // because it may have to be put back.
  async function adopt(grant: GoogleGrant, mine: Authorization): Promise<void> {
    const existing = await readGrant();
    requireCurrent(mine);
    const isSameAccount = existing?.email === grant.email && existing.clientId === grant.clientId;
    // Google may leave out the refresh token when an account consents again. The earlier one is
    // carried over only if both address and client agree; otherwise one account's access token
    // could be stored with another's refresh token.
    const refreshToken = grant.refreshToken ?? (isSameAccount ? existing.refreshToken : null);
    await credentials.saveGoogleWorkspaceOAuthCredential({ ...grant, refreshToken });
    // Whoever cancelled meanwhile was told that the existing access is kept.
    if (authorization !== mine) {
      if (existing) await credentials.saveGoogleWorkspaceOAuthCredential(existing);
      else await credentials.deleteGoogleWorkspaceOAuthCredential();
    }
    requireCurrent(mine);
    // A refresh that began at 4 now meets 5 and drops its result, which belongs to the replaced
    // grant.
    revision++;
    isGrantRefused = false;
    settle('connected');
  }

  function cancel() {
    // Any other status is an outcome and stays: a cancel after 'connected' changes nothing. The
    // stored grant is not touched.
    if (authorization.status === 'authorizing') settle('cancelled');
    return { ok: true, cancelled: true } as const;
  }

  async function disconnect() {
    // Raised before the wait for the queue. A refresh that began at 3 meets 4 and saves nothing,
    // even if its turn comes before the deletion. One that begins at 4, while the record is still
    // there, meets 5 afterwards.
    revision++;
    isGrantRefused = false;
    authorization = { status: 'disconnected', permissions: [] };
    await withCredentialTransition(async () => {
      await credentials.deleteGoogleWorkspaceOAuthCredential();
      // A refresh may have begun while the record was still there.
      revision++;
    });
    await onGrantChanged();
    return { ok: true, connected: false, revokeUrl: GOOGLE.permissionsPage } as const;
  }

  async function revoke() {
    if (config().mode === 'disabled') return GOOGLE_WORKSPACE_DISABLED;
    cancel();
    const grant = await withCredentialTransition(storedGrant);
    const token = grant?.refreshToken || grant?.accessToken;
    // With no token stored there is nothing to ask Google, and the local clearing goes ahead.
    if (token && !(await revokeToken(token))) {
      const message =
        'Google could not confirm revocation. Your local grant was kept so you can retry or revoke access in your Google Account.';
      return { ok: false, reason: 'google_revocation_unconfirmed', message } as const;
    }
    await disconnect();
    settle('revoked');
    return { ok: true, connected: false, revoked: true } as const;
  }

  async function status(): Promise<GoogleStatus> {
    const { configured, mode, clientId, betaEnabled } = config();
    const grant = betaEnabled ? await readGrant() : null;
    expireAuthorization();
    const { status, permissions }: Authorization = betaEnabled
      ? authorization
      : { status: 'idle', permissions: [] };
    const hasToken = Boolean(grant?.refreshToken || (grant?.accessToken && grant.expiresAt > Date.now()));
    // A grant that names no client is taken to be the current client's. One of another client is
    // not usable, as accessToken would turn it down.
    const isUsable = hasToken && Boolean(grant?.email) && (grant?.clientId || clientId) === clientId;
    return {
      configured: configured && betaEnabled,
      mode: betaEnabled ? mode : 'disabled',
      hasGrant: Boolean(grant?.refreshToken || grant?.accessToken),
      connected: configured && isUsable && !isGrantRefused,
      authorization: { status, permissions },
      environment: (env.ORVAN_ENV || 'local').trim().toLowerCase(),
      redirectUri,
      email: grant?.email ?? null,
      scope: grant?.scope ?? null,
      permissions: googleWorkspaceGrantedPermissions(grant),
      expiresAt: grant?.expiresAt || null,
    };
  }

  async function accessToken(need: AccessNeed): Promise<Access> {
    const { permissions } = need;
    const current = config();
    if (!current.betaEnabled) return GOOGLE_WORKSPACE_DISABLED;
    const began = revision;
    const grant = await readGrant();
    // OAuth tokens belong to the client they were issued to, so a refresh under another client
    // could not succeed.
    if (grant?.clientId && grant.clientId !== current.clientId) {
      return { ok: false, needsLogin: true, reason: 'google_workspace_client_changed' };
    }
    // Only the expected address is trimmed and lower-cased; the stored one has to be in that form
    // already.
    const expected = textOf(need.expectedAccountEmail).trim().toLowerCase();
    if (expected && grant && grant.email !== expected) return ACCOUNT_CHANGED;

    const needsAddress = !need.readOnly && permissions.some((id) => !READ_PERMISSIONS.includes(id));
    const isCovered = googleWorkspaceHasPermissions(grant, permissions) && (grant?.email || !needsAddress);
    if (!grant || !isCovered || revision !== began) return loginRequired(permissions);
    if (!need.forceRefresh && grant.accessToken && grant.expiresAt > Date.now() + TOKEN_MARGIN_MS) {
      return { ok: true, value: grant.accessToken };
    }

    // With no refresh token the result is null, which is handled like 'refused'. An outage throws
    // here, before the grant could be marked as refused.
    const renewed = grant.refreshToken ? await refreshGrant(grant, current) : null;
    if (renewed && renewed !== 'refused') {
      await withCredentialTransition(async () => {
        // Compared again when the turn comes, since a disconnection or a new grant may have gone
        // first.
        if (revision === began) await credentials.saveGoogleWorkspaceOAuthCredential(renewed);
      });
    }
    // Comes before the marking below: a refusal of the replaced grant says nothing about the one
    // that is stored now.
    if (revision !== began) return loginRequired(permissions);
    // A renewed grant may cover less than the need asks for. It has been saved all the same, but
    // it is then treated as refused.
    if (renewed && renewed !== 'refused' && googleWorkspaceHasPermissions(renewed, permissions)) {
      return { ok: true, value: textOf(renewed.accessToken) };
    }
    // Several calls can fail one after another; onGrantRefused hears only of the first, until
    // adopt or disconnect clears the flag.
    const isNews = !isGrantRefused;
    isGrantRefused = true;
    // A sign-in that is under way is the very thing that mends it.
    if (authorization.status !== 'authorizing') authorization = { status: 'needs_reconnect', permissions };
    if (isNews) onGrantRefused();
    return loginRequired(permissions);
  }

  // The second reply is returned whatever its status, so a lasting 401 ends after two sends. The
  // expected account is checked again before the second, as `need` is passed on whole.
  async function request(need: AccessNeed, address: string, given: GoogleRequest = {}) {
    const access = await accessToken(need);
    if (!access.ok) return access;
    const reply = await requestGoogle(address, { ...given, token: access.value });
    if (reply.status !== 401) return reply;
    const renewed = await accessToken({ ...need, forceRefresh: true });
    return renewed.ok ? requestGoogle(address, { ...given, token: renewed.value }) : renewed;
  }

  return Object.freeze({
    config,
    googleWorkspaceApisDisabled: () => config().mode === 'disabled',
    readGrant,
    connectedEmail: async () => (await readGrant())?.email ?? null,
    googleCalendarApiStatus: status,
    startGoogleCalendarAuthorization: start,
    continueGoogleAuthorization: continueOrStart,
    async offerSignIn(permissions, message) {
      // The person may be at Google, and have changed a word of what waits for it.
      const started = await continueOrStart(normalizeGoogleWorkspacePermissions(permissions));
      const link = started.ok
        ? { url: started.authorizationUrl, message }
        : { url: null, message: started.message };
      return { needsLogin: true, needsUserInput: true, ...link };
    },
    finishGoogleCalendarAuthorization: finish,
    cancelGoogleWorkspaceAuthorization: cancel,
    disconnectGoogleWorkspaceConnection: disconnect,
    revokeGoogleWorkspaceConnection: revoke,
    googleWorkspaceAccessToken: accessToken,
    request,
  } satisfies GoogleAccount);
}

function loginRequired(permissions: readonly GooglePermission[]): AccessFailure {
  // One mail permission decides: ['drive', 'gmail_read'] gives gmail_login_required. Without one
  // the calendar reason stands for the other apps too, so ['drive'] gives
  // google_calendar_login_required.
  const isMail = permissions.some((id) => id.startsWith('gmail'));
  const reason = isMail ? 'gmail_login_required' : 'google_calendar_login_required';
  return { ok: false, needsLogin: true, reason, permissions };
}
