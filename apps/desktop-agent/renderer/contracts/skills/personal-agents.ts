import type { CommunityAgentCatalogEntry } from '#shared/catalog/community-agent-catalog.ts';
import type { AgentListing, AgentProfile, PersonalAgentDraft, SavedAgent } from '#shared/skills/contract.ts';
import type { PersonalAgentRevision } from '#shared/skills/personal-agents.ts';
import type { DialogOperations } from '../core/operations.ts';
import type { ApiGlobal } from '../globals/api.ts';
import type { Observable } from '../observable.ts';
import type { TaskLaunchOptions, TaskResult } from '../tasks/task-turn.ts';
import type { AgentBuilderForm } from './agent-preferences.ts';

export type LibraryFilter = 'all' | 'orvanta' | 'personal' | 'community';

/** Under whose address an agent would be published. */
export interface PublisherIdentity {
  readonly status: 'loading' | 'ready' | 'unavailable';
  readonly verified: boolean;
  readonly primaryEmail: string;
}

/** What the page knows of the agents that people build. The runtime keeps them. */
export interface PersonalAgentsState {
  readonly agents: readonly SavedAgent[];
  readonly drafts: readonly PersonalAgentDraft[];
  readonly community: readonly CommunityAgentCatalogEntry[];
  /** The one that is open in the Agent Builder. */
  readonly activeDraft: PersonalAgentDraft | null;
  readonly libraryFilter: LibraryFilter;
  readonly publisherIdentity: PublisherIdentity;
  readonly feedback: { readonly tone: 'success'; readonly title: string; readonly detail: string } | null;
  readonly busy: boolean;
  /** Why the last operation failed, and below what the user wanted of it. */
  readonly error: string;
  readonly failure: string;
}

/** What the id of a draft leads to: the draft, the agent it was saved as, or nothing any more. */
export type DraftLookup =
  | PersonalAgentDraft
  | (Pick<PersonalAgentRevision, 'icon' | 'color' | 'profile'> & {
      readonly id: string;
      readonly savedAgent: SavedAgent;
    })
  | { readonly id: string; readonly unavailable: true };

/** What the page of the Agent Builder shows. */
export type AgentBuilderView =
  | { readonly builder: AgentBuilderForm }
  | { readonly agentName: string; readonly saved: SavedAgentView }
  | { readonly unavailable: { onViewAll(): unknown } };

export interface SavedAgentView {
  readonly agent: SavedAgent;
  onStart(prompt?: string): Promise<unknown>;
  onEdit(): Promise<unknown>;
  onViewAll(): unknown;
}

export interface AgentBuilderPageFeature {
  /** Nothing empties the page. */
  render(view?: AgentBuilderView | null): void;
  clear(): void;
  current(): AgentBuilderView | null;
}

/** What the page does for its personal agents. */
export interface PersonalAgentsPage {
  readonly api: Pick<ApiGlobal, 'json'>;
  readonly confirmOrvanAction: DialogOperations['confirmOrvanAction'];
  /** Begins a conversation. */
  run(message: string, options: TaskLaunchOptions): Promise<unknown>;
  /** Settles when the user has come back from proving their address. */
  verifyPublisherIdentity(): Promise<unknown>;
  launchBuilder(draft: DraftLookup): Promise<unknown>;
  renderBuilder(view: AgentBuilderView): void;
  /** The draft was saved: its page now shows the agent. */
  finishBuilder(view: AgentBuilderView): void;
  openAgentLibrary(): Promise<unknown>;
  openPublishing(): Promise<unknown>;
  copyPublishedAgentLink(agentId: string): Promise<{ readonly ok: boolean } | undefined>;
}

/** Every operation that fails says so in the state, too, except those that only read or copy. */
export interface PersonalAgentsFeature extends Observable<PersonalAgentsState> {
  configure(page: PersonalAgentsPage): void;
  setLibraryFilter(filter: LibraryFilter): void;
  refresh(): Promise<void>;
  refreshPublisherIdentity(): Promise<PublisherIdentity>;

  /** A draft of a new agent, or of the next revision of a saved one. */
  create(agentId?: string | null): Promise<PersonalAgentDraft>;
  open(draft: PersonalAgentDraft): Promise<void>;
  /** Shows what the id leads to in the page of the builder. */
  select(draftId: string): Promise<DraftLookup>;
  activate(draftId: string): Promise<DraftLookup>;
  close(): Promise<void>;
  details(draft?: PersonalAgentDraft | null): AgentBuilderView | null;
  /** What the builder says first. */
  welcome(draft?: PersonalAgentDraft | null): TaskResult | null;

  /** Takes what is typed into the open draft, and what it was `shown` with there. It is written a moment later. */
  update(fields: Partial<AgentProfile>, shown: Partial<AgentProfile>): void;
  /** The fields are left: they show again what the draft holds. */
  leave(): void;
  /** Has the draft changed as the message says. */
  turn(
    message: string,
    draftId?: string,
    options?: { readonly userMessageId?: string | null; readonly signal?: AbortSignal },
  ): Promise<TaskResult>;
  save(): Promise<SavedAgent>;
  preview(message: string): Promise<unknown>;
  /** False when the user thought better of it. */
  discard(draftId: string): Promise<boolean>;

  start(agent: SavedAgent, prompt?: string): Promise<unknown>;
  remove(agent: SavedAgent): Promise<void>;
  /** Null when the address must be proved first, and undefined when the user thought better of it. */
  submit(agent: SavedAgent): Promise<SavedAgent | null | undefined>;
  install(communityId: string): Promise<SavedAgent>;
  sharePublished(agentId: string): Promise<unknown>;
  openPublishing(): Promise<unknown>;
}

type ListedCatalogAgent = AgentListing['agents'][number];

/** The agents that come with the product, as the page has got them. */
export interface AgentCatalogState {
  readonly status: 'loading' | 'ready' | 'error';
  readonly agents: readonly ListedCatalogAgent[];
  readonly source: AgentListing['source'] | null;
  readonly error: string | null;
}

export interface AgentCatalogFeature {
  createCatalogLoader(page: {
    readonly api: Pick<ApiGlobal, 'json'>;
    readonly render: (state: AgentCatalogState) => void;
  }): {
    /** Joins a load that is under way, unless it is told to ask anew. */
    load(options?: { readonly refresh?: boolean }): Promise<void>;
  };
}
