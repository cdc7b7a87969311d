import type { Schedule } from '#common/schedule.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { RecordHostedAccessFailure } from '../access/record-access-failure.ts';
import type { Credentials } from '../credentials/credentials.ts';
import { createAccessToken } from './access-token.ts';
import { type AccountSession, createAccountSession } from './account-session.ts';
import { createBrokerRequests, type FetchBrokerRequest } from './broker-requests.ts';
import { createLocalIdentity, type LocalIdentity } from './local-identity.ts';
import { createSessionRequests, type RequestSession } from './session-requests.ts';

/**
 * What a client of the hosted service needs besides its address: `services.hostedSession`. The token is in the
 * environment, see `broker-config.ts`.
 */
export interface HostedSession extends AccountSession, LocalIdentity {
  readonly fetchBrokerRequest: FetchBrokerRequest;
  readonly requestSession: RequestSession;
}

export interface HostedSessionOptions {
  readonly env: EnvironmentVariables;
  readonly sharedRootDir: string;
  readonly credentials: Credentials;
  readonly recordHostedAccessFailure: RecordHostedAccessFailure;
  readonly now?: () => number;
  readonly schedule?: Schedule;
}

export function createHostedSession(options: HostedSessionOptions): HostedSession {
  const { env, sharedRootDir, credentials, now = Date.now } = options;
  const accessToken = createAccessToken(env, now);
  const requestSession = createSessionRequests(env);
  const identity = createLocalIdentity(sharedRootDir, credentials);
  const account = createAccountSession({ ...options, ...identity, accessToken, requestSession });
  return Object.freeze({
    ...account,
    ...identity,
    requestSession,
    fetchBrokerRequest: createBrokerRequests(env, accessToken, account),
  });
}
