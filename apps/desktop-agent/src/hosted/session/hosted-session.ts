import type { Broker } from '../broker-config.ts';

/** What a client of the hosted service needs besides its address: `services.hostedSession`. */
export interface HostedSession {
  /** Says who is calling: the enrolled device, or the installation before there is one. */
  getLocalIdentityHeaders(): Promise<Readonly<Record<string, string>>>;
  /** Returns a check for work that waits: it fails with AUTH_SESSION_CHANGED once the account was reset or replaced. */
  brokerSessionGuard(): () => void;
  /**
   * Fetches with the current access token, which needs no header of the caller's. A request that is refused for
   * its token restores access and is sent once more; nothing else is repeated. `broker` is what the caller built
   * the request from.
   */
  fetchBrokerRequest(
    broker: Broker,
    url: string,
    options?: RequestInit,
    context?: BrokerRequestContext,
  ): Promise<Response>;
}

export interface BrokerRequestContext {
  /** False sends the request once, whatever comes back. */
  readonly restoreAccess?: boolean;
}
