// Finds MCP servers: in what a site publishes about itself, and in the public registry.
import { listOf, membersOf, textOf, type Unread } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import { type DiscoveryFailure, discoveryFailure } from '#shared/providers/discovery-failure.ts';
import type { DiscoveryQuestions, McpServerCandidate } from '#shared/providers/site-access.ts';
import { discoveryDomain } from '#shared/web/discovery-domain.ts';
import { isWithinDomain, parseSecureUrl } from '#shared/web/web-url.ts';
import { accept, refuseRequest } from '../http/replies.ts';
import type { Reply } from '../http/route.ts';
import type { PublicFetch } from './contract.ts';

const REGISTRY = 'https://registry.modelcontextprotocol.io/v0/servers';
const SITE_DOCUMENTS = ['/.well-known/mcp.json', '/.well-known/mcp/server-card.json'];
const REQUEST_MS = 10_000;
const MOST_SERVERS = 20;

export function createDiscovery(fetchPublic: PublicFetch) {
  /**
   * Reads a document of a site. Undefined where there is none. One redirect within the site is followed: to
   * `www`, say.
   */
  async function read(url: string, mayFollow = true): Promise<unknown> {
    const response = await fetchPublic(url, {
      headers: { accept: 'application/json' },
      signal: AbortSignal.timeout(REQUEST_MS),
    });
    const text = await response.text();
    const { status: statusCode } = response;
    if (statusCode >= 500 || statusCode === 429)
      throw Object.assign(new Error(`HTTP ${statusCode}`), { statusCode });
    if (response.ok) return parseJson(text);
    const next =
      response.headers.has('location') && URL.parse(textOf(response.headers.get('location')), url)?.href;
    return next && mayFollow && discoveryDomain(next) === discoveryDomain(url)
      ? read(next, false)
      : undefined;
  }

  async function searchRegistry(query: string): Promise<McpServerCandidate[]> {
    const { servers } = membersOf(
      await read(`${REGISTRY}?${new URLSearchParams({ search: query, version: 'latest', limit: '50' })}`),
    );
    if (!Array.isArray(servers)) throw new Error('The registry gave no list.');
    return servers.flatMap((entry) => {
      const { server } = membersOf(entry);
      return candidatesIn(server, {
        source: 'official_mcp_registry',
        registryName: textOf(membersOf(server).name),
      });
    });
  }

  async function scanSite(domain: string) {
    const diagnostics: DiscoveryFailure[] = [];
    const noting = (stage: string) => (error: unknown) => {
      diagnostics.push(discoveryFailure(stage, error));
      return [];
    };
    const published = SITE_DOCUMENTS.map((path) => `https://${domain}${path}`).map((sourceUrl) =>
      read(sourceUrl).then(
        (document) => candidatesIn(document, { source: 'site_documentation', sourceUrl }),
        noting('site'),
      ),
    );
    // The registry gives the names that begin with a domain, written backwards, only to that domain's owner.
    const registered = searchRegistry(backwards(domain)).then(
      (servers) =>
        servers.filter(({ registryName = '' }) =>
          isWithinDomain(backwards(registryName.split('/')[0] ?? ''), domain),
        ),
      noting('registry'),
    );
    const servers = distinct((await Promise.all([...published, registered])).flat());
    const complete = diagnostics.length === 0;
    const status = servers.length > 0 ? 'available' : complete ? 'not_found' : 'unavailable';
    return { status, servers, source: servers[0]?.source, complete, diagnostics };
  }

  return {
    async findSiteServers(body: unknown): Promise<Reply> {
      const domain = textOf(membersOf(body as Unread<DiscoveryQuestions['site-mcp']>).domain);
      return discoveryDomain(`https://${domain}`) === domain
        ? accept(await scanSite(domain))
        : refuseRequest('Name a registered domain.');
    },
    async searchServers(body: unknown): Promise<Reply> {
      const query = textOf(membersOf(body as Unread<DiscoveryQuestions['mcp-search']>).query)
        .trim()
        .slice(0, 80);
      if (!query) return refuseRequest('Name what to search for.');
      const servers = await searchRegistry(query).then(distinct, () => null);
      return accept({
        servers: servers ?? [],
        status: !servers ? 'unavailable' : servers.length > 0 ? 'available' : 'not_found',
      });
    },
  };
}

/** The remote servers of a registry entry or a site's card. Those that run on the user's computer are of no use. */
function candidatesIn(document: unknown, origin: Partial<McpServerCandidate>): McpServerCandidate[] {
  const { name, title, description, serverInfo, remotes, transport } = membersOf(document);
  return [...listOf(remotes), transport].flatMap((remote) => {
    const { type, url, endpoint } = membersOf(remote);
    const address = textOf(url ?? endpoint);
    const parsed =
      address && !address.includes('{')
        ? parseSecureUrl(URL.parse(address, origin.sourceUrl ?? undefined))
        : null;
    const domain = discoveryDomain(parsed);
    if (!parsed || !domain || (type !== 'streamable-http' && type !== 'sse')) return [];
    const label =
      title || membersOf(serverInfo).title || name || membersOf(serverInfo).name || parsed.hostname;
    return {
      ...origin,
      name: textOf(label).slice(0, 80),
      description: textOf(description).slice(0, 300),
      endpoint: parsed.href,
      transport: type,
      domain,
    };
  });
}

function distinct(servers: readonly McpServerCandidate[]): McpServerCandidate[] {
  return servers
    .filter(({ endpoint }, index) => servers.findIndex((server) => server.endpoint === endpoint) === index)
    .slice(0, MOST_SERVERS);
}

function backwards(domain: string): string {
  return domain.split('.').reverse().join('.');
}
