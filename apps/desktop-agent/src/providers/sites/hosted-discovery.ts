import * as v from 'valibot';

import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { DiscoveryQuestions, McpServerCandidate } from '#shared/providers/site-access.ts';
import { createServiceRequest, hasServiceAccess, type ServiceSession } from '../../hosted/service-request.ts';

const optionalText = v.fallback(v.optional(v.string()), undefined);

const Server = v.object({
  name: v.pipe(v.string(), v.nonEmpty()),
  endpoint: v.pipe(v.string(), v.url()),
  transport: optionalText,
  source: optionalText,
  sourceUrl: optionalText,
  registryName: optionalText,
  description: optionalText,
  domain: optionalText,
} satisfies { readonly [Name in keyof McpServerCandidate]: v.GenericSchema });

const Servers = v.object({
  servers: v.pipe(
    v.array(v.unknown()),
    // One entry that is no good does not hide the others.
    v.transform((entries): McpServerCandidate[] =>
      entries.flatMap((entry) => v.parse(v.fallback(v.nullable(Server), null), entry) ?? []),
    ),
  ),
  status: optionalText,
  source: optionalText,
  complete: v.fallback(v.boolean(), false),
  diagnostics: v.fallback(v.array(v.unknown()), []),
});

export type HostedDiscovery = ReturnType<typeof createHostedDiscovery>;

/** What the hosted service knows of sites and services. It learns a domain or a name, and nothing of the profile. */
export function createHostedDiscovery(env: EnvironmentVariables, hostedSession: ServiceSession) {
  const request = createServiceRequest(env, hostedSession);
  const ask = <Name extends keyof DiscoveryQuestions>(
    name: Name,
    body: DiscoveryQuestions[Name],
    timeoutMs: number,
  ) => request('POST', `/discovery/v1/${name}`, { body, timeoutMs });

  return Object.freeze({
    hasAccess: () => hasServiceAccess(env),
    discoverPublicSiteMcp: async (domain: string) =>
      v.parse(Servers, await ask('site-mcp', { domain, explicit: true }, 35_000)),
    searchPublicMcpRegistry: async (query: string) =>
      v.parse(Servers, await ask('mcp-search', { query, explicit: true }, 15_000)),
    fetchApiSetupGuidance: (domain: string, scopeMode = 'any') =>
      ask('api-setup-guidance', { domain, scopeMode }, 50_000),
    fetchServiceAccessGuidance: (service: string) => ask('service-access-guidance', { service }, 10_000),
  });
}
