import type { JsonRecord } from '#shared/checks.ts';
import type { ResolvedAgent } from '#shared/skills/contract.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type { PersonalAgentProfile } from '../hosted/ai/scope/agent-context.ts';
import type { BackendPlan } from '../workflows/contract.ts';
import type { SkillsForWorkflows } from './skills-for-workflows.ts';

/** The code of the error when a personal agent, or the draft of it, was deleted. */
export const PERSONAL_AGENT_GONE = 'PERSONAL_AGENT_GONE';

/** An agent that the user made, or has launched from the catalog, as it answers one turn. */
export interface PersonalAgent {
  readonly id: string;
  /** For one that was launched from the catalog `catalog`, or `automation` where it is no agent. */
  readonly source: string;
  /** 0 for a draft. */
  readonly revision: number;
  readonly profile: PersonalAgentProfile;
  /** What the panel beside its conversation says of it. */
  readonly capabilities?: readonly string[];
}

/** What a turn needs of agents and skills. */
export interface AgentsAndSkills extends SkillsForWorkflows {
  readonly personalAgents: {
    resolveDraft(draftId: string): Promise<PersonalAgent>;
    resolve(agentId: string, revision: number): Promise<PersonalAgent>;
  };
  /** An agent of the catalog, installed if need be. */
  resolveInstalledAgent(agentId: string): Promise<ResolvedAgent>;
  /** A browser plan of the hosted planner. */
  planTaskWithBackend(task: {
    readonly query: string;
    readonly domain: string;
    readonly activeUrl: string | null;
    readonly context: JsonRecord;
  }): Promise<BackendPlan | null>;
  listKnownSkills(): Promise<{ readonly skills: readonly KnownSkill[] }>;
}

/** What the planner is told of a skill. */
export type KnownSkill = Pick<SkillManifest, 'id' | 'name' | 'provider' | 'domains'> & {
  /** Where it works, if that is a website. */
  readonly browserUrl?: unknown;
};
