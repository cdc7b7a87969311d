// Follows the page beside which the user chats, asks what its site offers, and shows that above the conversation.
import { render } from 'preact';
import { createEpoch } from '#shared/epoch.ts';
import type { GenericApiConnection, SiteApi, SiteMcpServer } from '#shared/providers/site-access.ts';
import { parseWebUrl, webHost } from '#shared/web/web-url.ts';
import type { ShownConnection, SiteConnectionsFeature } from '../../../contracts/integrations/connecting.ts';
import type { AutocompleteItem } from '../../../contracts/tasks/composer/composer-autocomplete.ts';
import { type ConnectionNews, onPageEvent, sendPageEvent } from '../../../page/utilities/page-events.ts';
import { withUserCode } from '../connection-events.ts';
import { ManualConnectionForm } from '../manual-form.tsx';
import { type ShownServer, type SiteOffers, SiteOffersPanel } from './site-panel.tsx';

const DEBOUNCE_MS = 400;
const COMPOSERS = ['browser-assistant-command', 'command'];

export function createSiteConnections(): SiteConnectionsFeature {
  // Looked up once: Ask's panel may move to another document.
  const [inAsk, inTask] = ['browser-assistant-mcp-root', 'task-chat-mcp-root'].map((id) =>
    document.getElementById(id),
  );
  const checks = createEpoch();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let origin = '';
  let offers: SiteOffers | null = null;
  let setup: { readonly method: 'mcp' | 'api'; readonly key: number } | null = null;
  let isProjected = false;
  let version = 0;

  function draw(): void {
    const [shown, other] = isProjected ? [inTask, inAsk] : [inAsk, inTask];
    const content = (setup || offers) && (
      <>
        {setup && (
          <ManualConnectionForm {...setup} origin={origin} onClose={closeSetup} onSaved={() => check(true)} />
        )}
        {offers && <SiteOffersPanel key={origin} {...offers} />}
      </>
    );
    for (const [root, drawn] of [
      [other, null],
      [shown, content],
    ] as const) {
      if (!root) continue;
      root.hidden = !drawn;
      render(drawn, root);
    }
  }

  function closeSetup(): void {
    setup = null;
    draw();
    const triggers = (isProjected ? inTask : inAsk)?.ownerDocument.querySelectorAll<HTMLElement>(
      '[aria-label="More chat actions"]',
    );
    [...(triggers ?? [])].find((trigger) => trigger.checkVisibility())?.focus();
  }

  function take(next: SiteOffers | null): void {
    if (next === offers) return;
    offers = next;
    version++;
    sendPageEvent('mcp-context-change');
    draw();
  }

  /** Checks what the site offers. What is shown stays while that runs, and when it fails. */
  function check(refresh: boolean): void {
    const isLatest = checks.begin();
    clearTimeout(timer);
    if (!origin) return;
    timer = setTimeout(async () => {
      const body = { origin, refresh };
      const reply = await window.OrvanApi.json('/api/mcp/discover-domain', { method: 'POST', body }).catch(
        () => null,
      );
      if (reply && isLatest()) take(offersOf(reply));
    }, DEBOUNCE_MS);
  }

  function offersOf(reply: DiscoveryReply): SiteOffers | null {
    const { apis = [], customApis = [], domain = webHost(origin) } = reply;
    const servers = reply.servers.map((server) => withConnection(server, server.connection));
    return servers.length + apis.length + customApis.length > 0
      ? { origin, domain, servers, apis, customApis }
      : null;
  }

  function withConnection(server: ShownServer, connection: ShownConnection): ShownServer {
    const known = offers?.servers.find(({ serverId }) => serverId === server.serverId);
    return { ...server, connection: withUserCode(connection, known?.connection) };
  }

  function updateConnection(news: ConnectionNews): void {
    if (!offers || ![origin, `https://${offers.domain}`].includes(news.origin)) return;
    const servers = offers.servers.map((server) =>
      server.serverId === news.serverId ? withConnection(server, news.connection) : server,
    );
    take({ ...offers, servers });
  }

  function updateApiConnection(news: Pick<SiteApi, 'origin' | 'id' | 'credentialStatus'>): void {
    const { id, credentialStatus } = news ?? {};
    if (!offers || credentialStatus !== 'configured' || news.origin !== origin) return;
    take({ ...offers, apis: offers.apis.map((api) => (api.id === id ? { ...api, credentialStatus } : api)) });
  }

  function update(url: string): void {
    const next = parseWebUrl(url)?.origin ?? '';
    if (next === origin) return;
    origin = next;
    setup = null;
    take(null);
    draw();
    check(false);
  }

  const endings = [
    onPageEvent('connections-changed', () => check(true)),
    onPageEvent('api-connection-state', updateApiConnection),
    onPageEvent('mcp-connection-state', updateConnection),
  ];

  return Object.freeze({
    update,
    project(isInTask) {
      if (isInTask === isProjected) return;
      isProjected = isInTask;
      draw();
    },
    contextKey: () => String(version),
    routeChoiceFor: () => undefined,
    openSetup(url, method) {
      if (!origin.startsWith('https:') || parseWebUrl(url)?.origin !== origin) return;
      setup = { method, key: (setup?.key ?? 0) + 1 };
      draw();
    },
    autocompleteItems: (field) =>
      COMPOSERS.includes(field.id)
        ? (offers?.servers ?? []).flatMap((server) =>
            itemsOf(server, (field as HTMLTextAreaElement).value.trim()),
          )
        : [],
    dispose() {
      for (const end of endings) end();
      update('');
    },
  } satisfies SiteConnectionsFeature);
}

interface DiscoveryReply {
  readonly domain?: string;
  readonly servers: readonly SiteMcpServer[];
  readonly apis?: readonly SiteApi[];
  readonly customApis?: readonly GenericApiConnection[];
}

function itemsOf({ serverId, name, connection }: ShownServer, typed: string): AutocompleteItem[] {
  if (connection.state !== 'connected') return [];
  const isSlash = typed.startsWith('/');
  const prefix = isSlash || !typed ? '' : `${typed}\n`;
  const connector: AutocompleteItem = {
    kind: 'connector',
    id: serverId,
    label: name,
    description: 'Connected · choose this app for your request',
    value: `Use ${name} to `,
    searchText: name.toLowerCase(),
  };
  const tools = (connection.tools ?? []).map(
    ({ name: tool, title, description }): AutocompleteItem => ({
      kind: 'mcp',
      id: `${serverId}:${tool}`,
      label: title || tool,
      description: `${name} · ${description || tool}`,
      value: `${prefix}Use ${name}: ${tool}.`,
      searchText: [name, tool.replaceAll('_', ' '), title, description]
        .filter(Boolean)
        .join(' ')
        .toLowerCase(),
    }),
  );
  return isSlash ? [connector, ...tools] : tools;
}
