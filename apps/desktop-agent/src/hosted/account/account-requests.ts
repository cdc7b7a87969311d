import type { HostedReplyAt } from '#shared/contracts/hosted-replies.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { brokerServiceBaseUrl, getAIBrokerConfig } from '../broker-config.ts';
import { type BrokerReply, readBrokerReply } from '../broker-reply.ts';
import type { LocalIdentity } from '../session/local-identity.ts';
import { BROKER_SESSION_TIMEOUT_MS } from '../session/session-requests.ts';

/** Asks the account service with the current access token. Null, and nothing is sent, without access. */
export type RequestAccount = <Path extends `/${string}`>(
  path: Path,
  options?: {
    readonly method?: 'GET' | 'POST' | 'DELETE';
    readonly body?: object;
    /** Says which device asks. */
    readonly identify?: boolean;
  },
) => Promise<BrokerReply<HostedReplyAt<Path>> | null>;

export function createAccountRequests(
  env: EnvironmentVariables,
  { getLocalIdentityHeaders }: Pick<LocalIdentity, 'getLocalIdentityHeaders'>,
): RequestAccount {
  return async (path, { method = 'GET', body, identify = false } = {}) => {
    const address = brokerServiceBaseUrl(env);
    if (!address || !getAIBrokerConfig(env).token) return null;
    const identity = identify ? await getLocalIdentityHeaders() : {};
    const response = await fetch(`${address}${path}`, {
      method,
      headers: {
        ...identity,
        authorization: `Bearer ${getAIBrokerConfig(env).token}`,
        ...(body && { 'content-type': 'application/json' }),
      },
      body: body && JSON.stringify(body),
      signal: AbortSignal.timeout(BROKER_SESSION_TIMEOUT_MS),
    });
    // The service holds its replies to these names.
    return (await readBrokerReply(response)) as BrokerReply<HostedReplyAt<typeof path>>;
  };
}
