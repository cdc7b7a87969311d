import { randomUUID } from 'node:crypto';

import { type Schedule, scheduleQuietly } from '#common/schedule.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import { codedError, failureFacts } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { RecordHostedAccessFailure } from '../access/record-access-failure.ts';
import { brokerServiceBaseUrl } from '../broker-config.ts';
import type { BrokerCredentialInput } from '../credentials/broker-credential.ts';
import type { Credentials } from '../credentials/credentials.ts';
import type { AccessToken } from './access-token.ts';
import {
  type BrokerSession,
  type PublicStatus,
  publicStatus,
  readBrokerSession,
  sessionLifetimeMs,
} from './broker-session.ts';
import { desktopDeviceInfo } from './device-info.ts';
import { type Enrollment, enrollDevice } from './enrollment.ts';
import { atEnrollmentStage, type CredentialState } from './enrollment-failure.ts';
import { createRefreshTimer } from './refresh-timer.ts';
import type { RequestSession } from './session-requests.ts';

/** What became of an attempt to get access. */
export type HostedAccess =
  | PublicStatus
  | { readonly connected: true; readonly source: 'environment' | 'unexpired_session' }
  | { readonly connected: false; readonly reason: 'broker_url_missing' };

export interface RestoreOptions {
  /** Asks for a new token although the current one still serves. */
  readonly forceRefresh?: boolean;
  /** Of whoever invited this user; counts when the device enrols. */
  readonly referralCode?: string;
}

export interface AccountSession {
  /** Makes sure there is access. Cheap while there is; whoever comes while it is being restored waits with the others. */
  restoreBrokerAccess(options?: RestoreOptions): Promise<HostedAccess>;
  /** Drops the access at once. */
  resetBrokerAccess(options?: { readonly deleteCredentials?: boolean }): Promise<void>;
  /** Returns a check for work that waits: it fails once the account was reset or replaced. */
  brokerSessionGuard(): () => void;
  /** Signs in with a session that was got in another way, when nothing else is under way. */
  adoptSession(obtain: () => Promise<unknown>): Promise<PublicStatus>;
  /** The service revoked this device, and only the user can bring its account back. */
  isRecoveryRequired(): boolean;
  /** The account turned out to answer. */
  clearRecoveryRequired(): void;
}

export interface AccountSessionTools {
  readonly env: EnvironmentVariables;
  readonly sharedRootDir: string;
  readonly credentials: Credentials;
  readonly accessToken: AccessToken;
  readonly requestSession: RequestSession;
  readonly getOrCreateInstallationId: () => Promise<string>;
  readonly recordHostedAccessFailure: RecordHostedAccessFailure;
  readonly now?: () => number;
  readonly schedule?: Schedule;
}

interface Attempt extends RestoreOptions {
  /** The token with which it began. */
  readonly token: string;
  /** False after a reset. */
  readonly isCurrent: () => boolean;
}

const RETAINED = Object.freeze({ connected: true, source: 'unexpired_session' } as const);

/** Keeps the installation's account and turns its credential into access tokens. */
export function createAccountSession(tools: AccountSessionTools): AccountSession {
  const { env, sharedRootDir, credentials, accessToken, requestSession, recordHostedAccessFailure } = tools;
  const { now = Date.now, schedule = scheduleQuietly } = tools;
  const lives = createEpoch();
  const resets = new Set<{ readonly deleteCredentials: boolean }>();
  const timer = createRefreshTimer(schedule, refreshInTime);
  let pending: Promise<HostedAccess> | null = null;
  let recoveryRequired = false;
  /** An enrolment that was made, but not yet stored: to be stored later, not made again. */
  let uncommitted: (Enrollment & { readonly receivedAt: number }) | null = null;

  async function restoreBrokerAccess(options: RestoreOptions = {}): Promise<HostedAccess> {
    refuseDuringReset();
    const attempt = { ...options, token: accessToken.current(), isCurrent: lives.watch() };
    if (!pending) return occupy(() => restore(attempt));
    try {
      return await pending;
    } catch (error) {
      if (canRetainAccess(attempt, error)) return RETAINED;
      throw error;
    }
  }

  /** Asks for access, one at a time: two refreshes with one credential would look like a theft. */
  function occupy<Access extends HostedAccess>(work: () => Promise<Access>): Promise<Access> {
    const working = work().finally(() => {
      pending = null;
    });
    pending = working;
    return working;
  }

  async function restore(attempt: Attempt): Promise<HostedAccess> {
    if (attempt.token && !attempt.forceRefresh && !accessToken.isDue()) {
      return { connected: true, source: 'environment' };
    }
    if (!brokerServiceBaseUrl(env)) return { connected: false, reason: 'broker_url_missing' };
    if (uncommitted) return commitEnrollment(uncommitted, attempt);
    const { credential, credentialState } = await readCredential();
    if (credentialState !== 'available') return enroll(attempt, credentialState);
    try {
      return await refresh(credential, attempt.isCurrent);
    } catch (error) {
      return retainOrFail(attempt, error);
    }
  }

  async function readCredential() {
    const credential = await atEnrollmentStage('credential_read', { credentialState: 'unreadable' }, () =>
      credentials.getCredential('orvan_broker'),
    );
    return { credential: credential ?? {}, credentialState: credentialStateOf(credential) };
  }

  function credentialStateOf(credential: BrokerCredentialInput | null): CredentialState {
    if (credential?.deviceId && credential.refreshToken) return 'available';
    if (credential) return 'incomplete';
    return credentials.getCredentialHealth('orvan_broker') === 'reconnect_required' ? 'invalid' : 'missing';
  }

  async function enroll(attempt: Attempt, credentialState: CredentialState): Promise<PublicStatus> {
    const enrollment = await enrollDevice(tools, {
      credentialState,
      referralCode: attempt.referralCode,
      requireCurrent: () => requireCurrent(attempt.isCurrent),
    });
    uncommitted = { ...enrollment, receivedAt: now() };
    return commitEnrollment(uncommitted, attempt);
  }

  function commitEnrollment(
    { session, receivedAt, metadata }: NonNullable<typeof uncommitted>,
    { isCurrent }: Attempt,
  ): Promise<PublicStatus> {
    return applySession(session, isCurrent, receivedAt, async () => {
      await atEnrollmentStage('enrollment_persistence', metadata, () =>
        credentials.saveBrokerCredential(session),
      );
      uncommitted = null;
    });
  }

  async function refresh(credential: BrokerCredentialInput, isCurrent: () => boolean): Promise<PublicStatus> {
    requireCurrent(isCurrent);
    const refreshRequestId = textOf(credential.refreshRequestId) || randomUUID();
    if (!credential.refreshRequestId) {
      // If the reply gets lost, the same request must be sent again, even by the next process.
      await credentials.saveBrokerCredential({ ...credential, refreshRequestId });
      requireCurrent(isCurrent);
    }
    const { session } = await requestSession('/auth/v1/token', {
      deviceId: credential.deviceId,
      refreshToken: credential.refreshToken,
      refreshRequestId,
      deviceInfo: desktopDeviceInfo({ env }),
    });
    return applySession(readBrokerSession(session), isCurrent);
  }

  async function applySession(
    session: BrokerSession,
    isCurrent: () => boolean,
    receivedAt = now(),
    store = () => credentials.saveBrokerCredential(session),
  ): Promise<PublicStatus> {
    // The credential before this one is spent, so a reset that keeps the credential needs this one.
    if (!isKeptByReset()) requireCurrent(isCurrent);
    await store();
    requireCurrent(isCurrent);
    const lifetime = sessionLifetimeMs(session);
    const expiresAt = receivedAt + lifetime;
    // It waited too long to be stored.
    if (expiresAt <= now()) return refresh(session, isCurrent);
    const refreshAt = receivedAt + Math.floor(lifetime * 0.8);
    accessToken.publish({ token: session.accessToken, refreshAt, expiresAt });
    recoveryRequired = false;
    timer.start(refreshAt - now());
    return publicStatus(session);
  }

  async function retainOrFail(attempt: Attempt, error: unknown): Promise<HostedAccess> {
    if (canRetainAccess(attempt, error)) {
      await recordHostedAccessFailure(sharedRootDir, error, { stage: 'proactive_refresh' });
      requireCurrent(attempt.isCurrent);
      if (!accessToken.isValid(attempt.token)) throw error;
      accessToken.postponeRefresh(timer.startAfterFailure());
      return RETAINED;
    }
    if (!isRevocation(error) || !attempt.isCurrent()) throw error;
    accessToken.withdraw();
    timer.stop();
    recoveryRequired = true;
    throw Object.assign(error as Error, { code: 'AUTH_SESSION_REVOKED' });
  }

  /**
   * Whether access outlasts a failure. A service that is out of reach for a moment takes none away that it
   * gave.
   */
  function canRetainAccess({ forceRefresh, token, isCurrent }: Attempt, error: unknown): boolean {
    return !forceRefresh && isTransient(error) && isCurrent() && !resets.size && accessToken.isValid(token);
  }

  async function refreshInTime(): Promise<boolean> {
    try {
      await restoreBrokerAccess({ forceRefresh: true });
      return false;
    } catch (error) {
      const context = { stage: 'scheduled_refresh' };
      return (await recordHostedAccessFailure(sharedRootDir, error, context)).retryable;
    }
  }

  async function resetBrokerAccess({ deleteCredentials = false } = {}): Promise<void> {
    const reset = { deleteCredentials };
    resets.add(reset);
    lives.begin();
    timer.stop();
    accessToken.withdraw();
    uncommitted = null;
    recoveryRequired = false;
    try {
      await pending?.catch(() => {});
      if (deleteCredentials) await credentials.deleteCredential('orvan_broker');
    } finally {
      resets.delete(reset);
    }
  }

  function isKeptByReset(): boolean {
    return resets.size > 0 && ![...resets].some(({ deleteCredentials }) => deleteCredentials);
  }

  function refuseDuringReset(): void {
    if (resets.size) throw codedError('AUTH_SESSION_CHANGED', 'Session reset in progress.');
  }

  async function adoptSession(obtain: () => Promise<unknown>): Promise<PublicStatus> {
    while (pending) await pending.catch(() => {});
    refuseDuringReset();
    const isCurrent = lives.watch();
    return occupy(async () => applySession(readBrokerSession(await obtain()), isCurrent));
  }

  return Object.freeze({
    restoreBrokerAccess,
    resetBrokerAccess,
    brokerSessionGuard() {
      const isCurrent = lives.watch();
      return () => {
        refuseDuringReset();
        requireCurrent(isCurrent);
      };
    },
    adoptSession,
    isRecoveryRequired: () => recoveryRequired,
    clearRecoveryRequired() {
      recoveryRequired = false;
    },
  } satisfies AccountSession);
}

function requireCurrent(isCurrent: () => boolean): void {
  if (!isCurrent()) throw codedError('AUTH_SESSION_CHANGED', 'Session changed during authentication.');
}

function isRevocation(error: unknown): boolean {
  const { status, code } = failureFacts(error);
  return status === 401 || status === 403 || code === 'AUTH_SESSION_REVOKED';
}

/** Whether the service is overloaded or out of reach. */
function isTransient(error: unknown): boolean {
  const { status } = failureFacts(error);
  if (isRevocation(error)) return false;
  return status === undefined
    ? membersOf(error).authTransportPhase === 'fetch'
    : status === 429 || status >= 500;
}
