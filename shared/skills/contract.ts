import type { AreaContract, Ok } from '../contracts/area-contract.ts';
import type { AgentBrief } from '../turns/execution.ts';
import type { ListedWorkflow } from '../workflows/contract.ts';

/** A skill, as far as composers offer it. */
export interface ListedSkill {
  readonly id: string;
  readonly name?: string;
  readonly provider?: string;
  readonly action?: string;
  readonly domains?: readonly string[];
  readonly composerVisible?: boolean;
  readonly inputSchema?: { readonly required?: readonly string[] };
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

export interface SkillsContract extends AreaContract {
  routes: {
    'GET /api/skills': { result: Ok<{ registry: { readonly skills: readonly ListedSkill[] } }> };
    'GET /api/agents': { result: Ok<{ agents: readonly ListedAgent[] }> };
  };
  execution: {
    agentId?: string;
    /** Set when a personal agent answered. */
    agentName?: string;
    personalAgentId?: string | null;
    personalAgentDraftId?: string | null;
    personalAgentRevision?: number;
    agentBrief?: AgentBrief;
  };
}
