import { codedError } from '#shared/coded-error.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { type Broker, brokerServiceBaseUrl, serviceAddress } from '../broker-config.ts';
import type { AccessToken } from './access-token.ts';
import type { AccountSession } from './account-session.ts';

/**
 * Fetches with the current access token, which needs no header of the caller's. A request that is refused for its
 * token restores access and is sent once more; nothing else is repeated. `broker` is what the caller built the
 * request from.
 */
export type FetchBrokerRequest = (
  broker: Broker,
  url: string,
  options?: RequestInit,
  context?: {
    /** False sends the request once, whatever comes back. */
    readonly restoreAccess?: boolean;
  },
) => Promise<Response>;

export function createBrokerRequests(
  env: EnvironmentVariables,
  accessToken: AccessToken,
  { restoreBrokerAccess, brokerSessionGuard }: AccountSession,
): FetchBrokerRequest {
  return async (broker, url, options = {}, { restoreAccess = true } = {}) => {
    const isAtCurrentAddress = () => serviceAddress(broker.baseURL) === brokerServiceBaseUrl(env);

    const send = async (token: string) => {
      const headers = new Headers(options.headers);
      headers.set('authorization', `Bearer ${token}`);
      const response = await fetch(url, { ...options, headers });
      // Nobody else needs to find out that it is no longer good.
      if (response.status === 401 && isAtCurrentAddress()) accessToken.refuse(token);
      return response;
    };

    if (!restoreAccess || !isAtCurrentAddress()) return send(broker.token);

    const checkAccount = brokerSessionGuard();
    const checkSession = () => {
      checkAccount();
      if (isAtCurrentAddress()) return;
      throw codedError('AUTH_SESSION_CHANGED', 'Hosted access changed during this request.');
    };

    checkSession();
    const response = await send(accessToken.current() || broker.token);
    if (response.status !== 401) return response;
    await response.body?.cancel();
    options.signal?.throwIfAborted();
    checkSession();
    await restoreBrokerAccess();
    checkSession();
    const token = accessToken.current();
    if (!token) throw codedError('AUTH_SESSION_REVOKED', 'Hosted access is unavailable.');
    return send(token);
  };
}
