import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { ProviderCatalog } from '../providers/contract.ts';

export * from './agents-and-skills.ts';
export type * from './skills-for-workflows.ts';

export interface Skills extends ProviderCatalog {
  /** The skill for an action; where there is none, one is installed from the signed catalog if that has one. */
  ensureCatalogSkill(
    action: ActionName,
    provider?: string | null,
  ): Promise<{ readonly skill: SkillManifest } | null>;
}
