/*
 * Builds what the runtime needs to reach the hosted service, in the order in which the parts
 * depend on each other. Credentials come first, then the session that uses them, then the account
 * that uses both. Failures of access go through one recorder into the same diagnostics that
 * callers receive.
 */
import type { Schedule } from '#common/schedule.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { HostLink } from '../runtime/host-link.ts';
import type { RuntimeSettings } from '../runtime/settings.ts';
import { createEnrollmentDiagnostics, type EnrollmentDiagnostics } from './access/enrollment-diagnostics.ts';
import {
  createAccessFailureRecorder,
  type RecordHostedAccessFailure,
} from './access/record-access-failure.ts';
import { createHostedAccount, type HostedAccount } from './account/hosted-account.ts';
import { type Credentials, createCredentials } from './credentials/credentials.ts';
import { createHostedSession, type HostedSession } from './session/hosted-session.ts';

/** The secrets and the account, for whoever calls the hosted service. */
export interface HostedClient {
  readonly credentials: Credentials;
  readonly hostedSession: HostedSession;
  readonly hostedAccount: HostedAccount;
  readonly enrollmentDiagnostics: EnrollmentDiagnostics;
  readonly recordHostedAccessFailure: RecordHostedAccessFailure;
}

export interface HostedClientOptions {
  readonly settings: Pick<RuntimeSettings, 'baseRootDir' | 'sharedRootDir'>;
  readonly host: HostLink;
  readonly env: EnvironmentVariables;
  /**
   * The clock and the timers can be replaced, which lets a test move time by hand.
   */
  readonly now?: () => number;
  readonly schedule?: Schedule;
}

export function createHostedClient(options: HostedClientOptions): HostedClient {
  const { env, settings } = options;
  const { sharedRootDir } = settings;
  const credentials = createCredentials(options);
  const enrollmentDiagnostics = createEnrollmentDiagnostics(sharedRootDir, env);
  // Made before the session, which takes it as the place to report failed access.
  const recordHostedAccessFailure = createAccessFailureRecorder(enrollmentDiagnostics);
  // `sharedRootDir` is passed by itself because the options hold it only inside `settings`.
  const hostedSession = createHostedSession({
    ...options,
    sharedRootDir,
    credentials,
    recordHostedAccessFailure,
  });
  const hostedAccount = createHostedAccount(env, credentials, hostedSession);
  return { credentials, hostedSession, hostedAccount, enrollmentDiagnostics, recordHostedAccessFailure };
}
