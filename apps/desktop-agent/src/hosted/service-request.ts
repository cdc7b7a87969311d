import type { HostedReplyAt } from '#shared/contracts/hosted-replies.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { brokerServiceBaseUrl, getAIBrokerConfig } from './broker-config.ts';
import { brokerReplyError, readBrokerReply } from './broker-reply.ts';
import type { HostedSession } from './session/hosted-session.ts';

export type ServiceSession = Pick<HostedSession, 'fetchBrokerRequest' | 'getLocalIdentityHeaders'>;

/** Whether there is a service, and a token that lets this device in. */
export function hasServiceAccess(env: EnvironmentVariables): boolean {
  return /^https?:\/\//.test(brokerServiceBaseUrl(env)) && getAIBrokerConfig(env).token !== '';
}

/**
 * Makes the request by which the service's automation, agent and discovery endpoints are asked. It uses the access
 * that is there and opens no account. A reply that is not `ok` fails with its own words.
 */
export function createServiceRequest(env: EnvironmentVariables, hostedSession: ServiceSession) {
  return async function request<Path extends `/${string}`>(
    method: 'GET' | 'POST' | 'DELETE',
    path: Path,
    { body, timeoutMs = 5000 }: { readonly body?: object; readonly timeoutMs?: number } = {},
  ): Promise<HostedReplyAt<Path>> {
    if (!hasServiceAccess(env)) throw new Error('Hosted access is unavailable.');
    const identity = await hostedSession.getLocalIdentityHeaders();
    const response = await hostedSession.fetchBrokerRequest(
      getAIBrokerConfig(env),
      brokerServiceBaseUrl(env) + path,
      {
        method,
        headers: { ...identity, ...(body && { 'content-type': 'application/json' }) },
        body: body && JSON.stringify(body),
        signal: AbortSignal.timeout(timeoutMs),
      },
    );
    const reply = await readBrokerReply(response);
    if (reply.ok) return reply.body as HostedReplyAt<Path>;
    throw Object.assign(brokerReplyError(reply, `Workflow API returned ${reply.status}`), {
      statusCode: reply.status,
    });
  };
}
