import type { ListedConnection } from '#shared/providers/site-access.ts';
import type { ListedAgent, ListedSkill } from '#shared/skills/contract.ts';
import type { ListedWorkflow } from '#shared/workflows/contract.ts';
import type {
  AutocompleteItem,
  ComposerAutocompleteSources,
} from '../../../contracts/tasks/composer/composer-autocomplete.ts';
import { formattedComposerAutocompleteLabel } from '../../../page/utilities/text-utils.ts';
import { brandText } from '../../core/brand-text.ts';
import { registry } from '../../core/registry.ts';
import { createPageMatching } from './page-matching.ts';

/** "@" asks for agents and saved workflows, "/" for skills and connected tools. */
export type Trigger = '@' | '/' | undefined;

const KEPT_MS = 30_000;
const FRESH_MS = 2000;
const OWN_WORKFLOW_SOURCES = ['user', 'recording', 'local_skill'];
const PAGE_COMPOSERS = ['command', 'browser-assistant-command'];

type CatalogSources = Pick<
  ComposerAutocompleteSources,
  'apiRequest' | 'getCurrentBrowserUrl' | 'getActiveBrowserIncognito'
>;

/** Everything that a request can be handed to: agents, saved workflows, skills and connected tools. */
export function createActionCatalog(sources: CatalogSources, now = Date.now) {
  const { apiRequest } = sources;
  const matching = createPageMatching(apiRequest, now);
  let loading: Promise<readonly AutocompleteItem[]> | undefined;
  let loaded: readonly AutocompleteItem[] = [];
  let expiresAt = 0;

  function load(): Promise<readonly AutocompleteItem[]> {
    if (loading && now() < expiresAt) return loading;
    expiresAt = Number.POSITIVE_INFINITY;
    loading = readCatalog().then((items) => {
      expiresAt = now() + KEPT_MS;
      loaded = items;
      return items;
    });
    return loading;
  }

  /**
   * Has the catalog loaded again for a name that isn't known: it may have been saved a moment ago. False
   * while the catalog is fresh.
   */
  function renew(): boolean {
    const isOld = expiresAt - now() < KEPT_MS - FRESH_MS;
    if (isOld) expiresAt = 0;
    return isOld;
  }

  async function readCatalog(): Promise<AutocompleteItem[]> {
    const readLibrary = () =>
      Promise.all([bodyOf(apiRequest('/api/workflows')), bodyOf(apiRequest('/api/skills'))]);
    const [first, agents] = await Promise.all([readLibrary(), bodyOf(apiRequest('/api/agents'))]);
    // Asking for agents opens a new profile's account, and only then does it have skills and ready-made workflows.
    const cameTooEarly = agents?.source === 'backend' && first[1]?.registry?.skills.length === 0;
    const [library, skills] = cameTooEarly ? await readLibrary() : first;
    const workflows = (library?.groups ?? []).flatMap((group) =>
      group.workflows.map((workflow) => ({ ...workflow, domain: workflow.domain || group.domain || '' })),
    );
    return [
      ...(agents?.agents ?? []).flatMap((agent) => agentItem(agent, workflows)),
      ...workflows.filter(({ source = '' }) => OWN_WORKFLOW_SOURCES.includes(source)).map(workflowItem),
      ...(skills?.registry?.skills ?? []).flatMap((skill) => skillItem(skill, workflows)),
    ];
  }

  /** The candidates for one composer. None when the site's connections changed meanwhile. */
  async function itemsFor(field: HTMLElement, trigger?: Trigger): Promise<AutocompleteItem[]> {
    const isBesidePage = PAGE_COMPOSERS.includes(field.id);
    const wasPrivate = sources.getActiveBrowserIncognito();
    if (isBesidePage && !wasPrivate) await matching.loadContentPageRules();
    const site = registry.getFeature('domainMcp');
    const siteContext = site?.contextKey();
    const wantsConnectors = field.id === 'command' && trigger === '/' && !wasPrivate;
    const [catalog, connected] = await Promise.all([
      load(),
      wantsConnectors ? bodyOf(apiRequest('/api/mcp/connections/list', { method: 'POST', body: {} })) : null,
    ]);
    if (site?.contextKey() !== siteContext) return [];

    const address = isBesidePage ? sources.getCurrentBrowserUrl() : '';
    const items = [
      ...((trigger !== '@' && site?.autocompleteItems(field)) || []),
      ...(connected?.connections ?? []).flatMap(connectorItems),
      ...catalog.filter((item) => fitsTrigger(item, trigger) && (!address || fitsPage(item, address))),
    ];
    return [...new Map(items.map((item) => [`${item.kind}:${item.id}`, item])).values()];
  }

  function fitsPage(item: AutocompleteItem, address: string): boolean {
    if (sources.getActiveBrowserIncognito()) return false;
    if (item.kind === 'skill') return matching.skillMatchesComposerPage(item, address, item.workflow);
    return item.workflow ? matching.workflowMatchesComposerPage(item.workflow, address) : false;
  }

  return Object.freeze({ load, renew, itemsFor, lastLoaded: () => loaded });
}

/**
 * The body of a route's answer, or null. One that fails contributes nothing, and keeps no other from
 * contributing.
 */
async function bodyOf<Body extends { readonly ok: boolean }>(
  asked: Promise<{ readonly ok: boolean; json(): Promise<Body> }>,
): Promise<Extract<Body, { readonly ok: true }> | null> {
  try {
    const response = await asked;
    const body = await response.json();
    return response.ok && body.ok !== false ? (body as Extract<Body, { readonly ok: true }>) : null;
  } catch {
    return null;
  }
}

function fitsTrigger({ kind }: AutocompleteItem, trigger: Trigger): boolean {
  return !trigger || (kind === 'skill') === (trigger === '/');
}

function searchTextOf(...parts: readonly (string | undefined)[]): string {
  return parts.filter(Boolean).join(' ').toLowerCase();
}

function workflowItem(workflow: ListedWorkflow): AutocompleteItem {
  const { id, name, command, originalQuery, domain, lastRunAt, createdAt } = workflow;
  return {
    kind: 'workflow',
    id,
    label: formattedComposerAutocompleteLabel(name || command || originalQuery),
    description: ['Saved workflow', name && command !== name && command].filter(Boolean).join(' · '),
    value: command || originalQuery || name || '',
    recentAt: Date.parse(lastRunAt || createdAt || '') || 0,
    searchText: searchTextOf(name, originalQuery, command, domain),
    workflow,
  };
}

function agentItem(agent: ListedAgent, workflows: readonly ListedWorkflow[]): AutocompleteItem[] {
  const { id, name, launchLabel, entrypoint } = agent;
  const workflowId = entrypoint?.type === 'workflow' && entrypoint.workflowId;
  if (agent.availability !== 'available' || agent.compatible === false || !workflowId) return [];
  const label = formattedComposerAutocompleteLabel(launchLabel || name);
  const aliases = [agent.workflow?.name, name, launchLabel].flatMap((alias) => alias || []);
  const entry = workflows.find((workflow) => workflow.id === workflowId) ?? agent.workflow;
  return [
    {
      kind: 'agent',
      id,
      label,
      description: `${name} · Agent`,
      value: label,
      searchText: searchTextOf(name, launchLabel, agent.description, agent.category),
      workflow: { ...entry, id: workflowId, agentId: id, name: label, command: label, aliases },
    },
  ];
}

function skillItem(skill: ListedSkill, workflows: readonly ListedWorkflow[]): AutocompleteItem[] {
  const { id, name, action, domains = [] } = skill;
  const provider = skill.provider ?? undefined;
  const workflow = workflows.find(({ steps }) => steps?.length === 1 && steps[0]?.skillId === id) ?? null;
  const needsInputs = Boolean(skill.inputSchema?.required?.length);
  if (skill.composerVisible === false || (needsInputs && !workflow)) return [];
  return [
    {
      kind: 'skill',
      id,
      label: name || id,
      description: sourceLabel(provider),
      value: workflow?.command || name || id,
      searchText: searchTextOf(name, provider, action, ...domains),
      workflow,
      domains,
    },
  ];
}

function sourceLabel(provider: string | undefined): string {
  if (!provider || provider.toLowerCase() === 'orvan_broker') return brandText('{{BRAND_NAME}}');
  return provider.replaceAll('_', ' ').replace(/\b\w/g, (letter) => letter.toUpperCase());
}

function connectorItems(connection: ListedConnection): AutocompleteItem[] {
  if (connection.state !== 'connected') return [];
  const label = connection.label?.trim() || 'MCP server';
  const id = connection.serverId?.trim() || label;
  return [
    {
      kind: 'connector',
      id,
      label,
      description: 'Connected · choose this app for your request',
      value: `Use ${label} to `,
      searchText: searchTextOf(label),
    },
    ...(connection.tools ?? []).map(({ name, title, description }) => ({
      kind: 'mcp' as const,
      id: `${id}:${name}`,
      label: title || name,
      description: `${label} · ${description || name}`,
      value: `Use ${label}: ${name}.`,
      searchText: searchTextOf(label, name.replaceAll('_', ' '), title, description),
    })),
  ];
}
