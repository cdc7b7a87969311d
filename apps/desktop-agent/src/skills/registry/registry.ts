import { membersOf } from '#shared/checks.ts';
import { providerIdentity } from '#shared/policy/execution-policy.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';
import type { ReleasePolicy } from '../../hosted/policy/release-policy.ts';
import type { AutomationClient } from '../hosted/automation-client.ts';
import { loadLocalSkills } from './local-skills.ts';
import type { SkillPackages } from './packages.ts';
import { byId } from './skill-folders.ts';
import { assertUnambiguousHostedSkills, supportedHostedSkill } from './skill-rules.ts';

export interface SkillRegistry {
  readonly version: 2;
  readonly source: 'hosted-skill-manifests';
  /** False while there is no policy that lists the service's skills. */
  readonly hostedPolicyAvailable: boolean;
  readonly skills: readonly SkillManifest[];
}

export interface RegistryTools {
  readonly rootDir: string;
  readonly runtimeVersion: string;
  readonly productPolicy: Pick<ProductPolicy, 'getDesktopProductPolicy'>;
  readonly releasePolicy: Pick<ReleasePolicy, 'isSkillEnabledForRelease'>;
  readonly packages: SkillPackages;
  readonly client: Pick<AutomationClient, 'searchSkillCatalog' | 'downloadSkillPackage'>;
}

export type Registry = ReturnType<typeof createRegistry>;

/** Every skill that may be used now: of packages, of the policy and the user's own. Nothing is kept between calls. */
export function createRegistry(tools: RegistryTools) {
  const { rootDir, runtimeVersion, productPolicy, releasePolicy, packages, client } = tools;

  async function loadSkillRegistry(): Promise<SkillRegistry> {
    const [catalog, local] = await Promise.all([
      packages.loadDownloadedSkillManifests(),
      loadLocalSkills(rootDir),
    ]);
    const published = productPolicy.getDesktopProductPolicy()?.nativeSkills;
    const hosted = (published ?? []).flatMap((skill) => supportedHostedSkill(skill, runtimeVersion) ?? []);
    assertUnambiguousHostedSkills(hosted);
    // Of two with one id, the later one counts.
    const distinct = new Map([...catalog, ...hosted, ...local].map((skill) => [skill.id, skill]));
    return {
      version: 2,
      source: 'hosted-skill-manifests',
      hostedPolicyAvailable: published !== undefined,
      skills: [...distinct.values()]
        .sort(byId)
        .filter((skill) => releasePolicy.isSkillEnabledForRelease(skill)),
    };
  }

  async function matchSkillForAction(action: ActionName, provider: string | null = null) {
    const skill = selectSkillForAction((await loadSkillRegistry()).skills, action, provider);
    return skill && { skill, matchedKeywords: [] };
  }

  /** Installs the first package that suits, and gives its id. */
  async function installFromCatalog(wanted: Parameters<AutomationClient['searchSkillCatalog']>[0]) {
    const offers = (await client.searchSkillCatalog(wanted)).map(membersOf);
    const offer = offers.find(({ installable }) => installable !== false);
    const envelope = offer && (await client.downloadSkillPackage(offer.id));
    return envelope ? (await packages.installDownloadedSkillPackage(envelope)).id : null;
  }

  return Object.freeze({
    loadSkillRegistry,
    matchSkillForAction,

    async listKnownSkills() {
      const { version, source, skills } = await loadSkillRegistry();
      const summaries = skills.map((skill) => ({
        ...summarizeSkill(skill),
        browserUrl: membersOf(skill.browserWorkflow).url ?? null,
      }));
      return { version, source, skills: summaries };
    },

    async ensureCatalogSkill(action: ActionName, provider: string | null = null) {
      const installed = await matchSkillForAction(action, provider);
      if (installed || !(await installFromCatalog({ action, provider, kind: 'skill_manifest' })))
        return installed;
      return matchSkillForAction(action, provider);
    },

    async ensureCatalogProvider(service: string, { installedOnly = false } = {}) {
      const identity = providerIdentity(service);
      if (!identity) return null;
      const installed = (await packages.listDownloadedProviderConnections()).find(
        ({ id, label, websiteUrl }) =>
          [id, label, URL.parse(websiteUrl ?? '')?.hostname ?? ''].map(providerIdentity).includes(identity),
      );
      if (installed || installedOnly) return installed ?? null;
      const id = await installFromCatalog({ provider: service, kind: 'remote_mcp' });
      return (
        (await packages.listDownloadedProviderConnections()).find(({ packageId }) => packageId === id) ?? null
      );
    },
  });
}

/** The one with the highest priority; of equals the first. */
export function selectSkillForAction(
  skills: readonly SkillManifest[],
  action: ActionName,
  provider: string | null,
) {
  const priority = (skill: SkillManifest) => Number(skill.priority) || 0;
  const fitting = skills.filter(
    (skill) => skill.action === action && (!provider || skill.provider === provider),
  );
  return fitting.sort((one, other) => priority(other) - priority(one))[0] ?? null;
}

export function summarizeSkill(skill: SkillManifest) {
  const { id, name, action, risk, domains, executionPreference } = skill;
  const nothing = { type: 'object', properties: {} };
  return {
    id,
    name,
    provider: skill.provider || null,
    action,
    risk,
    composerVisible: skill.composerVisible !== false,
    domains,
    executionPreference,
    inputSchema: skill.inputSchema ?? nothing,
    outputSchema: skill.outputSchema ?? nothing,
  };
}
