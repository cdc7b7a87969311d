import type { SkillManifestRules } from './hosted-skills.ts';

export interface HostedSkillManifest {
  readonly id: string;
}

/** Where the policy takes the rules of skill manifests from. Until this build has them it accepts no skill. */
export const skillManifestRules: SkillManifestRules<HostedSkillManifest> = {
  validateSkillManifest: refuse,
  runtimeIsCompatible: refuse,
};

function refuse(): never {
  throw new Error('This build runs no hosted skills.');
}
