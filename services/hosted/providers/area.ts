import type { Hosted, HostedArea } from '../area.ts';
import type { HostedProviders, PublicFetch } from './contract.ts';
import { guidanceRoutes } from './guidance.ts';
import { relayRoutes } from './oauth-relay.ts';
import { formatRoutes, signedRecipes } from './provider-content.ts';
import { connectedProviders, providerCapabilityOverrides } from './reviewed-providers.ts';

export function create({ requireAccess, signer, now }: Hosted): HostedArea<HostedProviders> {
  let fetchPublic: PublicFetch = () => Promise.reject(new Error('The service has no way to the internet.'));
  // Loaded late: it brings the list of public suffixes, which the start does not need.
  const discovery = async () => (await import('./discovery.ts')).createDiscovery(fetchPublic);
  return {
    service: {
      reachInternetWith(fetch) {
        fetchPublic = fetch;
      },
    },
    routes: {
      'POST /discovery/v1/site-mcp': requireAccess(async ({ body }) =>
        (await discovery()).findSiteServers(body),
      ),
      'POST /discovery/v1/mcp-search': requireAccess(async ({ body }) =>
        (await discovery()).searchServers(body),
      ),
      ...guidanceRoutes(requireAccess, now),
      ...formatRoutes(requireAccess),
      ...relayRoutes(requireAccess, now),
    },
    policy: () => ({ providers: { connectedProviders, providerCapabilityOverrides } }),
    manifest: () => ({ providerRecipes: signedRecipes(signer) }),
  };
}
