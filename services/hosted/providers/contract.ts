export type PublicFetch = (url: string, init: RequestInit) => Promise<Response>;

export interface HostedProviders {
  /** Lets discovery ask sites and the public registry. Until then it says that it could not look. */
  reachInternetWith(fetch: PublicFetch): void;
}

export { connectedProviders } from './reviewed-providers.ts';
