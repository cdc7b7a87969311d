import type { ComponentChildren } from 'preact';
import type { CommunityAgentCatalogEntry } from '#shared/catalog/community-agent-catalog.ts';
import type { PersonalAgentDraft, SavedAgent } from '#shared/skills/contract.ts';
import type { LibraryFilter, PersonalAgentsState } from '../../../contracts/skills/personal-agents.ts';
import { Button } from '../../core/controls/button.tsx';
import { Segments } from '../../core/controls/segments.tsx';
import { useObservableStore } from '../../core/observable-store.ts';
import { feature } from '../../core/registry.ts';
import { AgentAvatar } from './agent-icon.tsx';
import { currentAgentRevision, personalAgentName } from './agent-records.ts';
import { AgentShareButton } from './agent-share-button.tsx';
import { AGENT_LIBRARY_FILTERS } from './library-filter.ts';

/** All agents that the user has, can add or can start, by where they come from. */
export function AgentLibrary({
  catalogCards,
  isLoading,
}: {
  readonly catalogCards: readonly ComponentChildren[];
  readonly isLoading: boolean;
}) {
  const store = feature('personalAgents');
  const state = useObservableStore(store);
  const { libraryFilter: filter, feedback, error, failure, busy } = state;
  const newestFirst = state.agents.toSorted((one, other) => other.updatedAt.localeCompare(one.updatedAt));
  const shows = (source: LibraryFilter) => filter === 'all' || filter === source;

  const cards = [
    ...(shows('personal')
      ? [
          ...state.drafts.map((draft) => <DraftCard key={draft.id} draft={draft} busy={busy} />),
          ...newestFirst.map((agent) => <SavedCard key={agent.id} agent={agent} state={state} />),
        ]
      : []),
    ...(shows('orvanta') ? catalogCards : []),
    ...(shows('community')
      ? state.community.map((agent) => <CommunityCard key={agent.id} agent={agent} busy={busy} />)
      : []),
  ];

  return (
    <section aria-label="Agent library" className="agent-library">
      <Segments
        label="Filter agents by source"
        choices={AGENT_LIBRARY_FILTERS}
        value={filter}
        disabled={busy}
        onChoose={store.setLibraryFilter}
      />
      {feedback && (
        <div role="status" className={`agent-notice is-${feedback.tone}`}>
          <strong>{feedback.title}</strong>
          <p>{feedback.detail}</p>
        </div>
      )}
      {error && (
        <div role="alert" className="agent-notice is-error">
          <strong>{failure}</strong>
          <p>{error}</p>
        </div>
      )}
      {cards.length > 0 && <div className="agent-cards">{cards}</div>}
      {cards.length === 0 && !isLoading && (
        <div className="agent-library-empty">
          <strong>No {filter === 'all' ? '' : `${filter} `}agents yet</strong>
          <p>
            {filter === 'personal'
              ? 'Create an agent and shape it through the shared task chat.'
              : 'Agents from this source will appear here when available.'}
          </p>
        </div>
      )}
    </section>
  );
}

interface PersonalAgentCardProps {
  readonly icon?: string;
  readonly color?: string;
  readonly eyebrow: string;
  readonly name: string;
  readonly description: string;
  readonly isDraft?: boolean;
  /** Its buttons. */
  readonly children: ComponentChildren;
}

function PersonalAgentCard(props: PersonalAgentCardProps) {
  return (
    <article className={`ui-card agent-card ${props.isDraft ? 'is-draft' : ''}`} aria-label={props.name}>
      <AgentAvatar icon={props.icon || 'spark'} color={props.color || 'violet'} />
      <small>{props.eyebrow}</small>
      <h2>{props.name}</h2>
      <p>{props.description}</p>
      <div className="ui-actions">{props.children}</div>
    </article>
  );
}

/** A button for an agent. The store tells what went wrong, so nobody needs the failure itself. */
function ActionButton({
  variant = 'secondary',
  label,
  busy,
  run,
}: {
  readonly variant?: string;
  readonly label: string;
  readonly busy: boolean;
  readonly run: () => Promise<unknown>;
}) {
  return (
    <Button
      type="button"
      size="compact"
      variant={variant}
      disabled={busy}
      onClick={() => void run().catch(() => {})}
    >
      {label}
    </Button>
  );
}

function DraftCard({ draft, busy }: { readonly draft: PersonalAgentDraft; readonly busy: boolean }) {
  const store = feature('personalAgents');
  const { name, description } = draft.profile;
  return (
    <PersonalAgentCard
      isDraft
      icon={draft.icon}
      color={draft.color}
      eyebrow="Personal · Draft"
      name={name || 'Untitled agent'}
      description={description || 'Continue shaping this agent in the builder.'}
    >
      <ActionButton label="Continue editing" busy={busy} run={() => store.open(draft)} />
      <ActionButton variant="quiet" label="Discard" busy={busy} run={() => store.discard(draft.id)} />
    </PersonalAgentCard>
  );
}

function SavedCard({ agent, state }: { readonly agent: SavedAgent; readonly state: PersonalAgentsState }) {
  const store = feature('personalAgents');
  const { busy, publisherIdentity: publisher } = state;
  const { submission, currentRevision } = agent;
  const { profile, icon, color } = currentAgentRevision(agent) ?? {};
  const name = personalAgentName(agent);
  const isSubmitted = submission?.revision === currentRevision;
  const isChecking = publisher.status === 'loading';
  const mustVerify = !publisher.verified && !isChecking;
  const unsubmitted = submission ? 'Changes not submitted' : 'Saved by you';
  const standing = isSubmitted ? 'Submitted' : mustVerify ? 'Verify email to submit' : unsubmitted;
  const submitLabel = isChecking ? 'Checking account…' : mustVerify ? 'Verify email' : 'Submit';
  return (
    <PersonalAgentCard
      icon={icon}
      color={color}
      eyebrow={`Personal · ${standing}`}
      name={name}
      description={profile?.description ?? ''}
    >
      <ActionButton label="Start chat" busy={busy} run={() => store.start(agent)} />
      <ActionButton label="Edit" busy={busy} run={() => store.create(agent.id)} />
      {!isSubmitted && (
        <ActionButton label={submitLabel} busy={busy || isChecking} run={() => store.submit(agent)} />
      )}
      {submission && <ActionButton label="View submission" busy={busy} run={() => store.openPublishing()} />}
      {isSubmitted && submission.status === 'approved' && (
        <AgentShareButton id={`community.${submission.id}`} name={name} disabled={busy} />
      )}
      <ActionButton variant="quiet" label="Delete" busy={busy} run={() => store.remove(agent)} />
    </PersonalAgentCard>
  );
}

function CommunityCard({
  agent,
  busy,
}: {
  readonly agent: CommunityAgentCatalogEntry;
  readonly busy: boolean;
}) {
  const { id, profile, publisherName } = agent;
  return (
    <PersonalAgentCard
      eyebrow={`Community · By ${publisherName}`}
      name={profile.name}
      description={profile.description}
    >
      <ActionButton label="Add agent" busy={busy} run={() => feature('personalAgents').install(id)} />
      <AgentShareButton id={id} name={profile.name} disabled={busy} />
    </PersonalAgentCard>
  );
}
