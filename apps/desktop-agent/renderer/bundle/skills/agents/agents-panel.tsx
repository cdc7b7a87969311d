import type { KnownAgentId } from '#shared/catalog/known-ids.ts';
import { agentDocumentUrl } from '#shared/web/agent-document-url.ts';
import type { AgentCatalogState } from '../../../contracts/skills/personal-agents.ts';
import { SurfaceButton } from '../../core/surface-button.tsx';
import { SurfaceElement } from '../../core/surface-element.tsx';
import { surfaceState } from '../../core/surface-state.ts';
import { useSubscription } from '../../core/use-subscription.ts';
import { AgentAvatar } from './agent-icon.tsx';
import { AgentLibrary } from './agent-library.tsx';
import { AgentShareButton } from './agent-share-button.tsx';
import './agents.css';

type CatalogAgent = AgentCatalogState['agents'][number];

/** The ids by which other parts of the product find these buttons. */
const BUILT_IN_AGENT_RUN_IDS: Readonly<Record<string, `agent-${string}-run`>> = {
  'orvanta.job_search': 'agent-job-search-run',
  'orvanta.mcp_connection': 'agent-mcp-connection-run',
  'orvanta.social_content': 'agent-social-run',
  'orvanta.jira_insights': 'agent-jira-run',
  'orvanta.movie_night': 'agent-movie-night-run',
} satisfies { readonly [Id in KnownAgentId]: `agent-${string}-run` };

/** The Agents page: what comes with the product, and what people have built. */
export function AgentsPanel() {
  const surface = surfaceState('agents');
  const {
    status,
    agents = [],
    source,
    error,
  } = useSubscription(
    (listener) => surface.subscribe('catalog', listener),
    () => surface.get('catalog') as Partial<AgentCatalogState>,
    [surface],
  );
  const isComing = ({ availability }: CatalogAgent) => availability === 'coming_soon';
  const sorted = [...agents.filter((agent) => !isComing(agent)), ...agents.filter(isComing)];

  return (
    <SurfaceElement surface="agents" as="section" id="agents-panel" aria-label="Agent marketplace" hidden>
      <header className="settings-header">
        <div>
          <h1>Agents</h1>
          <p>Choose a ready-made specialist or create one that works the way you do.</p>
        </div>
        <SurfaceButton surface="agents" id="create-agent" className="ui-button ui-button--primary">
          Create agent
        </SurfaceButton>
      </header>
      <div aria-live="polite" className="agents-status">
        {status === 'loading' && <p>Loading agents…</p>}
        {error && (
          <p role="alert" className="agent-error">
            {error}
          </p>
        )}
        {source === 'offline_cache' && <p>Showing saved agents. Reconnect to refresh the marketplace.</p>}
        {status === 'ready' && agents.length === 0 && <p>No agents are available right now.</p>}
        {status === 'error' && (
          <SurfaceButton surface="agents" id="agent-catalog-retry" className="ui-button ui-button--secondary">
            Try again
          </SurfaceButton>
        )}
      </div>
      <AgentLibrary
        catalogCards={sorted.map((agent) => <AgentCatalogCard key={agent.id} agent={agent} />)}
        isLoading={status === 'loading'}
      />
      {status !== 'loading' && <p className="agents-end">More agents are coming soon.</p>}
    </SurfaceElement>
  );
}

function AgentCatalogCard({ agent }: { readonly agent: CatalogAgent }) {
  const { id, name, category, description, facts = [], icon, unavailableReason, launchLabel } = agent;
  const canLaunch = agent.availability === 'available' && agent.compatible !== false;
  return (
    <article className={`ui-card agent-card ${icon === 'social' ? 'is-featured' : ''}`} data-agent-id={id}>
      <AgentAvatar icon={icon} />
      {canLaunch && <AgentShareButton id={id} name={name} compact />}
      <small>
        {category}
        {agent.availability === 'coming_soon' && <span className="pill">Coming soon</span>}
      </small>
      <h2>{name}</h2>
      <p>{description}</p>
      {facts.length > 0 && (
        <ul aria-label="Agent details">
          {facts.map((fact) => (
            <li key={fact}>{fact}</li>
          ))}
        </ul>
      )}
      {!canLaunch && unavailableReason && <p role="status">{unavailableReason}</p>}
      <div className="ui-actions">
        <SurfaceButton
          surface="agents"
          id={Object.hasOwn(BUILT_IN_AGENT_RUN_IDS, id) ? BUILT_IN_AGENT_RUN_IDS[id]! : `agent-${id}-run`}
          className="ui-button ui-button--secondary"
          disabled={!canLaunch}
          data-agent-run={id}
          data-agent-url={agentDocumentUrl(id)}
          onClick={(event: MouseEvent) => surfaceState('agents').dispatch('agent-run', 'click', event)}
        >
          {launchLabel}
        </SurfaceButton>
      </div>
    </article>
  );
}
