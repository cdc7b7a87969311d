import type { AgentCatalogEntry, AgentEntrypoint } from '../catalog/agent-catalog.ts';
import type { CommunityAgentCatalogEntry } from '../catalog/community-agent-catalog.ts';
import type { JsonRecord } from '../checks.ts';
import type { AreaContract, Ok } from '../contracts/area-contract.ts';
import type { RiskLevel } from '../risk-levels.ts';
import type { AgentBrief } from '../turns/execution.ts';
import type { ListedWorkflow, WorkflowDefinition } from '../workflows/contract.ts';
import type { AgentProfile, BuilderMode, PersonalAgentDraft, SavedAgent } from './personal-agents.ts';

export type * from './personal-agents.ts';

/** What pages may know of a skill. */
export interface ListedSkill {
  readonly id: string;
  readonly name?: string;
  readonly provider?: string | null;
  readonly action?: string;
  readonly domains?: readonly string[];
  readonly composerVisible?: boolean;
  readonly risk?: RiskLevel;
  readonly executionPreference?: readonly string[];
  readonly inputSchema?: SkillSchema;
  readonly outputSchema?: SkillSchema;
  readonly browserUrl?: unknown;
}

export interface SkillSchema {
  readonly properties?: JsonRecord;
  readonly required?: readonly string[];
}

/** An agent of the catalog, as far as composers offer it. */
export interface ListedAgent {
  readonly id: string;
  readonly name: string;
  readonly description?: string;
  readonly category?: string;
  readonly launchLabel?: string;
  readonly availability?: string;
  readonly compatible?: boolean;
  readonly entrypoint?: { readonly type: string; readonly workflowId?: string };
  readonly workflow?: ListedWorkflow;
}

/** What pages may know of an agent of the catalog. */
export type PublicAgent = Omit<AgentCatalogEntry, 'workflow'> & { readonly workflowName?: string };

export interface AgentListing {
  readonly agents: readonly (PublicAgent & {
    readonly compatible: boolean;
    readonly unavailableReason: string | null;
    readonly installation: AgentInstallation | null;
  })[];
  readonly source: CatalogOrigin;
  readonly revision: string;
}

/** `offline_cache` is the stored copy, because the service gave no new one. */
export type CatalogOrigin = 'backend' | 'cache' | 'offline_cache';

export interface AgentInstallation {
  readonly agentId: string;
  readonly version: string;
  readonly source: 'bundled' | 'catalog';
  readonly installedAt: string;
}

/** An agent that can run here, with either its workflow or what the desktop does for it by itself. */
export interface ResolvedAgent {
  readonly agent: PublicAgent;
  readonly workflow?: WorkflowDefinition;
  readonly nativeAction?: Extract<AgentEntrypoint, { type: 'native' }>['action'];
}

export interface InstalledPackage {
  readonly id: string;
  readonly version: number;
  readonly kind: string;
  readonly name: string;
}

interface Post<Body, Result> {
  body: Body;
  result: Ok<Result>;
}

type WithDraft = { draft: PersonalAgentDraft };

export interface SkillsContract extends AreaContract {
  routes: {
    'GET /api/skills': { result: Ok<{ registry: { readonly skills: readonly ListedSkill[] } }> };
    'POST /api/skills/install': Post<
      { path: string },
      { skill: ListedSkill; installedAt: string; installDir: string; fixtures: readonly object[] }
    >;
    'POST /api/skills/search': Post<
      { action?: string; provider?: string; kind?: string },
      { packages: readonly unknown[] }
    >;
    'POST /api/skills/install-catalog': {
      body: { id: string };
      result: Ok<{ installed: InstalledPackage }> | { ok: false; reason: string; error: string };
    };

    'GET /api/agents': { result: Ok<AgentListing> };
    'GET /api/agents?refresh=1': { result: Ok<AgentListing> };
    'POST /api/agents/install': Post<{ id: string }, { installation: AgentInstallation }>;
    'POST /api/agents/resolve': Post<{ id: string }, ResolvedAgent>;

    'GET /api/personal-agents?': {
      result: Ok<{
        agents: readonly SavedAgent[];
        drafts: readonly PersonalAgentDraft[];
        community: readonly CommunityAgentCatalogEntry[];
      }>;
    };
    'GET /api/personal-agents/admin-test/:id': { result: Ok<{ configuration: JsonRecord }> };
    'POST /api/personal-agents/admin-test?': Post<{ id: string; checksum: string }, WithDraft>;
    'POST /api/personal-agents/draft?': Post<{ agentId?: string | null }, WithDraft>;
    'POST /api/personal-agents/draft/update?': Post<
      /** `shown` has the same fields as they were when the person began to change them. */
      { draftId: string; profile: Partial<AgentProfile>; shown?: Partial<AgentProfile> },
      WithDraft
    >;
    'POST /api/personal-agents/draft/turn?': Post<
      { draftId: string; message: string; mode?: BuilderMode },
      WithDraft & { status?: string; preview?: true }
    >;
    'POST /api/personal-agents/draft/delete?': Post<
      { draftId: string },
      { removed: boolean; drafts: readonly PersonalAgentDraft[] }
    >;
    'POST /api/personal-agents/save?': Post<{ draftId: string }, { agent: SavedAgent }>;
    'POST /api/personal-agents/delete?': Post<{ agentId: string }, object>;
    'POST /api/personal-agents/submit?': Post<
      { agentId: string; revision?: number; publishConsent: true },
      { agent: SavedAgent; submission: JsonRecord }
    >;
    'POST /api/personal-agents/community/install?': Post<{ id: string }, { agent: SavedAgent }>;

    /** `data` is the file in base64. */
    'POST /api/reports/docx': Post<
      { title?: string; content: string; sources?: readonly unknown[]; createdAt?: string },
      { filename: string; mimeType: string; data: string }
    >;
  };
  execution: {
    agentId?: string;
    /** Set when a personal agent answered. */
    agentName?: string;
    personalAgentId?: string | null;
    personalAgentDraftId?: string | null;
    personalAgentRevision?: number;
    /** The agent or automation of the catalog that the task was launched in. */
    launchedId?: string | null;
    agentBrief?: AgentBrief;
  };
}
