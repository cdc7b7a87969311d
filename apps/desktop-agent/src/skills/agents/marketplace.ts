import { join } from 'node:path';

import { updateVersionedStore, type VersionedStoreOptions } from '#common/storage/versioned-store.ts';
import type { AgentCatalogEntry } from '#shared/catalog/agent-catalog.ts';
import { AGENT_INTERACTIONS, NATIVE_AGENTS } from '#shared/catalog/agent-interactions.ts';
import type { KnownSkillId } from '#shared/catalog/known-ids.ts';
import { hasRepeats, isOneOf } from '#shared/checks.ts';
import { riskRank } from '#shared/risk-levels.ts';
import type { AgentInstallation, AgentListing, PublicAgent, ResolvedAgent } from '#shared/skills/contract.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type { WorkflowDefinition, WorkflowStep } from '#shared/workflows/contract.ts';
import { digest } from '../../hosted/digest.ts';
import { policyUnavailable } from '../../hosted/policy/product-policy.ts';
import type { ReleasePolicy } from '../../hosted/policy/release-policy.ts';
import { AGENT_CAPABILITIES, type CatalogOptions, type SignedCatalogs } from '../hosted/signed-catalog.ts';
import type { SkillRegistry } from '../registry/registry.ts';

export interface MarketplaceTools {
  readonly rootDir: string;
  readonly loadCatalog: SignedCatalogs['agents'];
  readonly loadSkillRegistry: () => Promise<SkillRegistry>;
  readonly releasePolicy: ReleaseRules;
}

type ReleaseRules = Pick<ReleasePolicy, 'isSkillEnabledForRelease' | 'isWorkflowEnabledForRelease'>;

/** How an agent runs here, or in the user's words why it does not. */
type Launch = Omit<ResolvedAgent, 'agent'> | string;

const ACTION_KINDS = ['launch', 'job_search_results'];

const INSTALLATIONS: VersionedStoreOptions<{ installations: readonly AgentInstallation[] }> = {
  version: 2,
  holds: null,
  createDefault: () => ({ installations: [] }),
  validate({ installations }) {
    if (!Array.isArray(installations)) throw new Error('Invalid agent installations.');
    const isValid = ({ agentId, version, source, installedAt }: AgentInstallation) =>
      typeof agentId === 'string' &&
      typeof version === 'string' &&
      ['bundled', 'catalog'].includes(source) &&
      !Number.isNaN(Date.parse(installedAt));
    if (!installations.every(isValid) || hasRepeats(installations.map(({ agentId }) => agentId))) {
      throw new Error('Invalid agent installation.');
    }
  },
};

export type Marketplace = ReturnType<typeof createMarketplace>;

/** The agents of the signed catalog: which of them can run here, and which the user has installed. */
export function createMarketplace({
  rootDir,
  loadCatalog,
  loadSkillRegistry,
  releasePolicy,
}: MarketplaceTools) {
  async function openCatalog(options: CatalogOptions) {
    const catalog = await loadCatalog(options);
    const { hostedPolicyAvailable, skills } = await loadSkillRegistry();
    if (!hostedPolicyAvailable) {
      throw policyUnavailable('Skill definitions are unavailable. Reconnect to refresh product policy.');
    }
    const agents = catalog.agents.map((agent) => ({ agent, launch: launchOf(agent, skills, releasePolicy) }));
    return { ...catalog, agents };
  }

  /** Gives the installation of every agent that has one, by the agent's id. */
  async function recordInstallations(agents: readonly AgentCatalogEntry[]) {
    const byId = new Map<string, AgentInstallation>();
    await updateVersionedStore(join(rootDir, 'data', 'agent-installations.json'), INSTALLATIONS, (stored) => {
      for (const installation of stored.installations) byId.set(installation.agentId, installation);
      for (const { id, version } of agents) {
        const installedAt = new Date().toISOString();
        byId.set(id, { agentId: id, installedAt, ...byId.get(id), version, source: 'catalog' });
      }
      return { ...stored, installations: [...byId.values()] };
    });
    return byId;
  }

  async function install(id: string) {
    const found = (await openCatalog({ forceRefresh: true })).agents.find(({ agent }) => agent.id === id);
    if (!found) throw new Error('Agent is not available in the trusted catalog.');
    const { agent, launch } = found;
    if (typeof launch === 'string') throw new Error(launch);
    const installation = (await recordInstallations([agent])).get(id)!;
    return { installation, resolved: { agent: publicAgent(agent), ...launch } };
  }

  return Object.freeze({
    async listAgentCatalog(options: CatalogOptions): Promise<AgentListing> {
      const { agents, source, revision } = await openCatalog(options);
      const installations = await recordInstallations(
        agents.flatMap(({ agent, launch }) =>
          agent.preinstalled && typeof launch !== 'string' ? agent : [],
        ),
      );
      const listed = agents.map(({ agent, launch }) => ({
        ...publicAgent(agent),
        compatible: typeof launch !== 'string',
        unavailableReason: typeof launch === 'string' ? launch : null,
        installation: installations.get(agent.id) ?? null,
      }));
      return { agents: listed, source, revision };
    },
    installAgent: async (id: string) => (await install(id)).installation,
    /** Gives the agent that the user has chosen. Choosing one installs it, which grants it nothing. */
    resolveInstalledAgent: async (id: string): Promise<ResolvedAgent> => (await install(id)).resolved,
  });
}

function publicAgent({ workflow, ...agent }: AgentCatalogEntry): PublicAgent {
  return { ...agent, ...(workflow && { workflowName: workflow.name }) };
}

export function launchOf(
  agent: AgentCatalogEntry,
  skills: readonly SkillManifest[],
  release: ReleaseRules,
): Launch {
  const { interaction, entrypoint, workflow } = agent;
  const kinds = agent.secondaryActions.map(({ kind }) => kind);
  if (agent.availability !== 'available') return 'Coming soon';
  if (!isOneOf(interaction, AGENT_INTERACTIONS)) return 'Requires a desktop update';
  const isKnown =
    agent.requiredCapabilities.every((capability) => AGENT_CAPABILITIES.includes(capability)) &&
    kinds.every((kind) => ACTION_KINDS.includes(kind));
  if (!isKnown) return 'Requires a desktop update';

  if (isOneOf(interaction, NATIVE_AGENTS) || !workflow) {
    const isNative = entrypoint?.type === 'native' && entrypoint.action === interaction && !workflow;
    return isNative ? { nativeAction: entrypoint.action } : 'Unsupported agent interaction';
  }
  const isJobSearch = interaction === 'job_search_chat';
  if (
    isJobSearch &&
    workflow.steps.map(({ skillId }) => skillId).join() !== ('orvan.job-search' satisfies KnownSkillId)
  ) {
    return 'Unsupported agent interaction';
  }
  if (!isJobSearch && kinds.includes('job_search_results')) return 'Unsupported agent action';

  // Risks come from the skills that are registered here, so that no catalog can lower them.
  let { risk } = workflow;
  const steps: WorkflowStep[] = [];
  for (const step of workflow.steps) {
    const skill = skills.find(({ id }) => id === step.skillId);
    if (!skill) return 'Requires a desktop capability update';
    if (!release.isSkillEnabledForRelease(skill)) return 'Unavailable in this release';
    steps.push({ ...step, risk: skill.risk });
    if (riskRank(skill.risk) > riskRank(risk)) risk = skill.risk;
  }
  const executable: WorkflowDefinition = {
    ...workflow,
    steps,
    risk,
    source: 'agent_catalog',
    agentId: agent.id,
    agentVersion: agent.version,
    agentRevision: digest(agent),
    agentInteraction: interaction,
  };
  return release.isWorkflowEnabledForRelease(executable)
    ? { workflow: executable }
    : 'Unavailable in this release';
}
