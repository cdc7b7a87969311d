// Finds an MCP server by a name, a website or an address, and connects it. Each stage does one thing and names the
// next, so a saved task goes on by running the stage that it stopped at.
import { BRAND_NAME } from '#shared/brand-config.ts';
import type {
  FoundMcpServer,
  McpServerSource,
  ServiceAccessGuide,
  SiteMcpConnectionStatus,
} from '#shared/providers/site-access.ts';
import { isWithinDomain } from '#shared/web/web-url.ts';
import type { DialogChoice } from '../../../contracts/core/orvan-dialog.ts';
import type { ServerKey } from '../../../contracts/integrations/connecting.ts';
import { onPageEvent } from '../../../page/utilities/page-events.ts';
import { normalizedHttpsPageUrl } from '../../../page/utilities/url-utils.ts';
import type { AgentConversation, AgentState, Stage } from './agent-conversation.ts';
import { choiceQuestion, resumeWaiting, waitForAuthorization } from './wait-for-authorization.ts';

/** The state to go on with. Null ends the agent where it is. */
type Next = Promise<AgentState | null>;

const START_OVER = { stage: 'choose_connection' } as const;

const BADGES: Readonly<Record<string, Partial<DialogChoice>>> = {
  first_party: { badge: 'Official', badgeAriaLabel: 'Official provider server' },
  official_mcp_registry: {
    badge: 'Registry listing',
    badgeAriaLabel: 'Registry listing; official provider ownership not verified',
  },
  site_documentation: { badge: 'From website', badgeAriaLabel: 'Discovered from the website' },
} satisfies Record<McpServerSource, Partial<DialogChoice>>;

const URL_FORMS = {
  website: {
    title: 'Website URL',
    detail: `Enter the app or website you want ${BRAND_NAME} to check for a connection.`,
    inputPlaceholder: 'https://example.com',
    confirmLabel: 'Check website',
    invalid: 'Enter a domain or HTTPS page URL, such as example.com/pricing.',
  },
  custom: {
    title: 'MCP server URL',
    detail: 'Enter the HTTPS URL of the remote MCP server.',
    inputPlaceholder: 'https://mcp.example.com/mcp',
    confirmLabel: 'Connect server',
    invalid: 'Enter a valid HTTPS MCP server URL, such as https://mcp.example.com/mcp.',
  },
};

/**
 * Connects an app in a conversation. `provider` is the app that a request has named already, `endpoint` the server that
 * it has, and `known` that of one which the person had connected before.
 */
export async function runConnectionAgent(
  conversation: AgentConversation,
  provider = '',
  endpoint = '',
  known: ServerKey | null = null,
): Promise<void> {
  const { json } = window.OrvanApi;
  const { ask, say, request } = conversation;

  const stages: Readonly<Record<Stage, (state: AgentState) => Next>> = {
    choose_connection: async () =>
      pathOf(
        await choose({ title: '' }, [
          { value: 'search', label: 'Search for an app', description: 'Find a supported app by name.' },
          { value: 'website', label: 'Website URL', description: 'Start with a site you already use.' },
          { value: 'custom', label: 'MCP server', description: 'Connect a server endpoint directly.' },
        ]),
      ),
    collect_app: collectApp,
    searching_app: search,
    collect_url: collectUrl,
    discovering_website: checkWebsite,
    website_next_step: async ({ message }) =>
      pathOf(
        await choose(
          { title: 'Connect an app', detail: 'What would you like to do next?', copyText: message },
          [
            { value: 'custom', label: 'Enter an MCP server URL' },
            { value: 'website', label: 'Try another website' },
            { value: 'done', label: 'Finish for now' },
          ],
        ),
      ),
    choose_server: chooseServer,
    connecting: connect,
    awaiting_login: ({ label = 'MCP server', origin = '', serverId = '' }) =>
      resumeWaiting(conversation, { label, origin, serverId }),
    connected: async () => null,
    finished: async () => null,
  };

  const saved = conversation.state();
  let next: AgentState | null = saved.stage
    ? saved
    : endpoint
      ? directTo(endpoint)
      : known
        ? { stage: 'connecting', mode: 'website', label: provider, ...known }
        : provider
          ? { stage: 'searching_app', query: provider }
          : START_OVER;
  while (next?.stage && conversation.isAlive()) {
    conversation.save(next);
    next = await stages[next.stage](conversation.state());
  }

  async function choose(question: object, choices: readonly DialogChoice[]): Promise<string | undefined> {
    return (await ask({ ...choiceQuestion(choices), ...question }))?.choices?.[0];
  }

  async function collectApp(): Next {
    const answer = await ask({
      title: 'Which app do you want to connect?',
      detail: 'Type the app name and I’ll find its supported connection.',
      inputLabel: 'App or service',
      inputPlaceholder: 'e.g. GitHub, Jira, Notion, or Linear',
      inputRequired: true,
      confirmLabel: 'Connect',
    });
    const query = answer?.value.trim();
    return query ? { stage: 'searching_app', query } : START_OVER;
  }

  async function search({ query = '' }: AgentState): Next {
    const reply = await request(json('/api/mcp/search', { method: 'POST', body: { query } }));
    if (reply?.accessGuide) showGuide(reply.accessGuide);
    const servers = preferReviewedServers(distinctServers(reply?.servers ?? []), query === provider);
    if (servers.length === 0) {
      say(
        reply?.status === 'unavailable'
          ? 'I couldn’t search the MCP catalog right now. You can enter an MCP server URL directly.'
          : `I couldn’t find an MCP server named ${query}. You can try another name or enter its server URL.`,
      );
      return START_OVER;
    }
    const matches = servers.length === 1 ? 'match' : 'matches';
    const message = `I found ${servers.length} MCP registry name ${matches} for “${query}”. No connection has been established. Review the publisher before connecting.`;
    say(message);
    return { stage: 'choose_server', mode: 'search', message, servers };
  }

  function showGuide({ label, connectionSummary, expiresAt, website }: ServiceAccessGuide): void {
    if (!(Date.parse(expiresAt) > Date.now())) return;
    const steps = website.steps.map((step, index) => `${index + 1}. ${step}`).join('\n');
    const action = 'open_browser_destination';
    say(`${connectionSummary}\n\n**Use the website instead**\n${steps}\n\n${website.unavailableHelp}`, [
      { action, label: `Open ${label}`, destinationUrl: website.url },
      { action, label: 'Setup guide', destinationUrl: website.documentationUrl },
    ]);
  }

  async function collectUrl({ selected = 'website' }: AgentState): Next {
    const { invalid, ...form } = URL_FORMS[selected];
    const question = {
      ...form,
      inputLabel: form.title,
      inputRequired: true,
      compactForm: true,
      ...(selected === 'website' && { inputSuggestionProvider: conversation.suggestWebsites }),
    };
    let answer = await ask(question);
    while (answer && !normalizedHttpsPageUrl(answer.value)) {
      answer = await ask({ ...question, detail: invalid, inputValue: answer.value });
    }
    if (!answer) return START_OVER;
    const url = normalizedHttpsPageUrl(answer.value);
    if (selected === 'website') return { stage: 'discovering_website', url };
    return directTo(url);
  }

  async function checkWebsite({ url = '' }: AgentState): Next {
    const isOpen = await conversation.openWebsite(url);
    const body = { origin: url, explicit: true };
    const reply = await json('/api/mcp/discover-domain', { method: 'POST', body }).catch(() => null);
    const servers = distinctServers(reply?.servers ?? []);
    if (servers.length > 0) {
      const count = servers.length === 1 ? 'an MCP connection' : `${servers.length} MCP connections`;
      const message = `I found ${count} for this website.`;
      say(message);
      return { stage: 'choose_server', mode: 'website', origin: url, message, servers };
    }
    const found =
      reply?.status === 'unavailable'
        ? 'its MCP directory could not be checked right now'
        : 'I could not find a published MCP server for this website';
    const message = isOpen
      ? `I opened ${url}, but ${found}.`
      : `I could not open ${url}. You can try another website or enter an MCP server URL directly.`;
    say(message);
    return { stage: 'website_next_step', message };
  }

  async function chooseServer(state: AgentState): Next {
    const { servers = [], mode, message } = state;
    const note = servers.some(({ source }) => source === 'first_party')
      ? 'Official marks a verified provider server. Registry listings are not provider endorsements.'
      : 'No official provider server was verified in these results. Registry listings may be published by other developers.';
    let isOpen = true;
    const watch = watchForConnection(servers);
    const chosen = await choose(
      {
        title: 'Choose an MCP server',
        detail: note,
        copyText: `${message}\n\n${note}`,
        variant: 'mcp-servers',
        choicesLabel: 'MCP servers',
        confirmLabel: 'Connect',
        hideComposer: false,
        onMessage: (question: string, messageId?: string) =>
          answerQuestion(state, question, messageId, () => isOpen),
      },
      // What is typed here is a question about these, and finds no other.
      [...servers.map(choiceOf), { value: 'other', label: 'Search for something else' }],
    );
    isOpen = false;
    watch.stop();
    const connected = watch.noticed();
    if (connected) {
      conversation.succeed(connected, connected.label);
      return null;
    }
    const server = servers.find(({ serverId }) => serverId === chosen);
    if (!server) return START_OVER;
    const { serverId, endpoint, transport } = server;
    const label = labelOf(server);
    const origin = mode === 'website' ? state.origin : endpoint;
    const connecting = { stage: 'connecting', origin, serverId, label, endpoint, transport } as const;
    return server.oauthClientSetup ? setUpOAuthClient(endpoint, label, connecting) : connecting;
  }

  /**
   * Watches whether one of the servers is connected elsewhere, such as on its card above the conversation. That answers
   * the question.
   */
  function watchForConnection(servers: readonly FoundMcpServer[]) {
    const listConnected = async () => {
      const { connections } = await json('/api/mcp/connections/list', { method: 'POST', body: {} });
      return connections.filter(({ serverId }) => servers.some((server) => server.serverId === serverId));
    };
    const before = listConnected();
    let noticed: SiteMcpConnectionStatus | undefined;
    async function look(): Promise<void> {
      const known = (await before).map(({ serverId }) => serverId);
      const added = (await listConnected()).find(({ serverId }) => !known.includes(serverId));
      if (!added || noticed || watching.signal.aborted || !conversation.isAlive()) return;
      noticed = added;
      conversation.choose(added.serverId);
    }
    const watching = new AbortController();
    before.catch(() => watching.abort());
    onPageEvent('connections-changed', () => void look().catch(() => {}), { signal: watching.signal });
    return { stop: () => watching.abort(), noticed: () => noticed };
  }

  async function answerQuestion(
    { mode, origin, query, servers = [] }: AgentState,
    question: string,
    messageId: string | undefined,
    isOpen: () => boolean,
  ): Promise<void> {
    conversation.hear(question);
    const about = mode === 'website' ? { query: origin, origin } : { query };
    const reply = await request(
      json('/api/mcp/connection-question', {
        method: 'POST',
        headers: messageId ? { 'x-orvan-user-message-id': messageId } : {},
        body: { question, ...about, serverIds: servers.map(({ serverId }) => serverId) },
      }),
    );
    if (isOpen())
      say(reply?.answer ?? 'I couldn’t answer that question. Your connection choices are still available.');
  }

  /** Has the user register an OAuth client, without which some providers let nobody in. */
  async function setUpOAuthClient(endpoint: string, label: string, then: AgentState): Next {
    const client = await request(
      json('/api/mcp/connections/oauth-client-status', { method: 'POST', body: { endpoint } }),
    );
    if (!client || client.configured) return client && then;
    const asked = ask({
      title: `Set up ${label}`,
      detail: `Create an MCP OAuth app with this redirect URL: ${client.redirectUrl}. Enter its credentials below.`,
      inputFields: [
        { name: 'clientId', label: 'Client ID', required: true, sensitive: true },
        { name: 'clientSecret', label: 'Client secret', type: 'password', required: true },
      ],
      recordAnswer: false,
      confirmLabel: 'Continue',
    });
    if (client.setupUrl) conversation.openSetupPage(client.setupUrl, `${label} setup`);
    const answer = await asked;
    if (!answer) return START_OVER;
    const { clientId = '', clientSecret = '' } = answer.values;
    const body = { endpoint, clientId, clientSecret };
    return (await request(json('/api/mcp/connections/oauth-client-save', { method: 'POST', body }))) && then;
  }

  async function connect(state: AgentState): Next {
    const { mode, origin = '', serverId = '', endpoint = '', transport, label } = state;
    const status = await request(
      mode === 'website'
        ? json('/api/mcp/connections/start', { method: 'POST', body: { origin, serverId } })
        : json('/api/mcp/connections/connect-direct', {
            method: 'POST',
            body: { endpoint, transport, name: label },
          }),
    );
    if (!status) return START_OVER;
    // Beside a namesake it is called by more than its name.
    const called = status.label?.includes(label ?? '') ? status.label : label;
    const server = { origin, serverId: status.serverId, label: called || 'MCP server' };
    if (status.authorizationUrl) return waitForAuthorization(conversation, server, status);
    if (status.state === 'connected') {
      conversation.succeed(status, server.label);
      return null;
    }
    say(status.error || `${server.label} needs more setup before it can be used.`);
    return START_OVER;
  }
}

function directTo(endpoint: string): AgentState {
  return { stage: 'connecting', mode: 'direct', endpoint, transport: '', origin: endpoint, label: '' };
}

function pathOf(choice: string | undefined): AgentState | null {
  if (choice === 'search') return { stage: 'collect_app' };
  if (choice === 'done') return { stage: 'finished' };
  return choice === 'website' || choice === 'custom' ? { stage: 'collect_url', selected: choice } : null;
}

function labelOf({ name, registryName }: FoundMcpServer): string {
  return (name || registryName || 'MCP server').trim();
}

function choiceOf(server: FoundMcpServer): DialogChoice {
  const description = [server.registryName, hostOf(server)].filter(Boolean).join(' · ');
  return { value: server.serverId, label: labelOf(server), description, ...BADGES[server.source ?? ''] };
}

/**
 * The servers without doubles. The official one stands for its namesakes. Anybody may list a server under any
 * name, so of the others each host keeps its own entry, and one whose publisher owns the host comes before
 * those. Only what is saved stays.
 */
function distinctServers(servers: readonly FoundMcpServer[]): FoundMcpServer[] {
  const named = Map.groupBy(servers, (server) => labelOf(server).toLowerCase().replace(/\s+/g, ' '));
  return [...named.values()]
    .flatMap((namesakes) => {
      const official = namesakes.find(({ source }) => source === 'first_party');
      if (official) return [official];
      const ofHosts = [...Map.groupBy(namesakes, hostOf).values()].map(mostTrusted);
      return ofHosts.sort((a, b) => Number(isPublishedByHost(b)) - Number(isPublishedByHost(a)));
    })
    .map(({ serverId, name, registryName, endpoint, transport, source, oauthClientSetup = null }) => ({
      serverId,
      name,
      registryName,
      endpoint,
      transport,
      source,
      oauthClientSetup,
    }));
}

function mostTrusted(servers: readonly FoundMcpServer[]): FoundMcpServer {
  const sources = Object.keys(BADGES).reverse();
  const trust = (server: FoundMcpServer) =>
    sources.indexOf(server.source ?? '') + (isPublishedByHost(server) ? sources.length : 0);
  return servers.reduce((best, server) => (trust(server) > trust(best) ? server : best));
}

/**
 * Whether a server's publisher owns its host. The registry gives `com.example/…` only to whoever owns
 * example.com.
 */
function isPublishedByHost(server: FoundMcpServer): boolean {
  const [publisher = ''] = (server.registryName ?? '').toLowerCase().split('/');
  return publisher.includes('.') && isWithinDomain(hostOf(server), publisher.split('.').reverse().join('.'));
}

function hostOf({ endpoint }: FoundMcpServer): string {
  return URL.parse(endpoint)?.hostname ?? '';
}

function preferReviewedServers(servers: FoundMcpServer[], prefer: boolean): FoundMcpServer[] {
  const reviewed = servers.filter(({ source }) => source === 'first_party');
  return prefer && reviewed.length > 0 ? reviewed : servers;
}
