import * as v from 'valibot';

import type { JsonRecord } from '#shared/checks.ts';
import type { McpServerCandidate } from '#shared/providers/site-access.ts';
import { brokerServiceBaseUrl, getAIBrokerConfig } from '../../hosted/broker-config.ts';
import { brokerReplyError, readBrokerReply } from '../../hosted/broker-reply.ts';
import type { HostedSession } from '../../hosted/session/hosted-session.ts';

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
});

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
export function createHostedDiscovery(
  env: NodeJS.ProcessEnv,
  hostedSession: Pick<HostedSession, 'fetchBrokerRequest' | 'getLocalIdentityHeaders'>,
) {
  const hasAccess = () => Object.values(getAIBrokerConfig(env)).every(Boolean);

  async function ask(name: string, body: object, timeoutMs: number): Promise<JsonRecord> {
    const broker = getAIBrokerConfig(env);
    // Looking at a site is no reason to open an account.
    if (!hasAccess()) throw new Error('Hosted access is unavailable.');
    const response = await hostedSession.fetchBrokerRequest(
      broker,
      `${brokerServiceBaseUrl(env)}/discovery/v1/${name}`,
      {
        method: 'POST',
        headers: { ...(await hostedSession.getLocalIdentityHeaders()), 'content-type': 'application/json' },
        body: JSON.stringify(body),
        signal: AbortSignal.timeout(timeoutMs),
      },
    );
    const reply = await readBrokerReply(response);
    if (reply.ok) return reply.body;
    throw Object.assign(brokerReplyError(reply, `Workflow API returned ${reply.status}`), {
      statusCode: reply.status,
    });
  }

  return Object.freeze({
    hasAccess,
    discoverPublicSiteMcp: async (domain: string) =>
      v.parse(Servers, await ask('site-mcp', { domain, explicit: true }, 35_000)),
    searchPublicMcpRegistry: async (query: string) =>
      v.parse(Servers, await ask('mcp-search', { query, explicit: true }, 15_000)),
    fetchApiSetupGuidance: (domain: string, scopeMode = 'any') =>
      ask('api-setup-guidance', { domain, scopeMode }, 50_000),
    fetchServiceAccessGuidance: (service: string) => ask('service-access-guidance', { service }, 10_000),
  });
}
