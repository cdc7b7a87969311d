import { hasRepeats, isIntegerWithin, type JsonRecord, membersOf, pick } from '../../checks.ts';
import { runtimeIsCompatible } from '../../skills/runtime-version.ts';
import { type SkillManifest, validateSkillManifest } from '../../skills/skill-manifest.ts';
import { policyList, policyRecord } from './policy-values.ts';

const PUBLIC_FIELDS = [
  'schemaVersion',
  'id',
  'name',
  'provider',
  'domains',
  'action',
  'risk',
  'priority',
  'composerVisible',
  'executionPreference',
  'api',
  'browserWorkflow',
  'browserRecipe',
  'cache',
  'inputSchema',
  'outputSchema',
  'runtimeCompatibility',
] as const;

const PUBLIC_PARTS = {
  api: ['credentialService', 'requiredForDefaultRoute', 'planned'],
  browserWorkflow: ['url', 'entry', 'service', 'extractor', 'preview'],
} as const;

/** Skills that the service publishes for the desktop, without what only the service needs of them. */
export function validateHostedSkills(value: unknown): SkillManifest[] {
  const skills = policyList(value).map((skill) => validateSkillManifest(publicSkill(skill)));
  if (hasRepeats(skills.map(({ id }) => id))) throw new Error('Duplicate hosted skill identity.');
  return skills;
}

function publicSkill(value: unknown): JsonRecord {
  const skill: JsonRecord = pick(policyRecord(value), PUBLIC_FIELDS);
  if ('priority' in skill && !isIntegerWithin(skill.priority, 0, 1_000)) {
    throw new Error('Invalid hosted skill priority.');
  }
  if ('composerVisible' in skill && typeof skill.composerVisible !== 'boolean') {
    throw new Error('Invalid hosted skill visibility.');
  }
  for (const [part, fields] of Object.entries(PUBLIC_PARTS)) {
    if (skill[part]) skill[part] = pick(policyRecord(skill[part]), fields);
  }

  // A version is well-formed when it meets itself. Whether ours meets it is for whoever runs the skill.
  const { min } = membersOf(skill.runtimeCompatibility);
  if (!runtimeIsCompatible(min, min)) throw new Error('Invalid hosted skill runtime compatibility.');
  return { ...skill, runtimeCompatibility: { min } };
}
