import type { Hosted, HostedArea } from '../area.ts';
import type { HostedProviders, PublicFetch } from './contract.ts';
import { discoveryRoutes } from './discovery.ts';
import { guidanceRoutes } from './guidance.ts';
import { relayRoutes } from './oauth-relay.ts';
import { formatRoutes, signedRecipes } from './provider-content.ts';
import { connectedProviders } from './reviewed-providers.ts';

export function create({ requireAccess, signer, now }: Hosted): HostedArea<HostedProviders> {
  let fetchPublic: PublicFetch = () => Promise.reject(new Error('The service has no way to the internet.'));
  return {
    service: {
      reachInternetWith(fetch) {
        fetchPublic = fetch;
      },
    },
    routes: {
      ...discoveryRoutes(requireAccess, (url, init) => fetchPublic(url, init)),
      ...guidanceRoutes(requireAccess, now),
      ...formatRoutes(requireAccess),
      ...relayRoutes(requireAccess, now),
    },
    policy: () => ({ providers: { connectedProviders, providerCapabilityOverrides: [] } }),
    manifest: () => ({ providerRecipes: signedRecipes(signer) }),
  };
}
