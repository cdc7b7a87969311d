// Which skills this build admits. Neither the service nor a file on the disk can make an action seem more harmless.
import {
  isFilledText,
  isOneOf,
  isRecord,
  listOf,
  membersOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import { executionPolicy } from '#shared/policy/execution-policy.ts';
import { RISK_LEVELS, type RiskLevel, riskRank } from '#shared/risk-levels.ts';
import { runtimeIsCompatible } from '#shared/skills/runtime-version.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import { actionDefinition } from '../../planner/action-catalog.ts';
import { credentialServiceOf } from '../../planner/skills/skill-route.ts';
import contracts from './skill-execution-contracts.json' with { type: 'json' };

/** Binds the id of a hosted skill to what carries it out here, and to the secret that it may use. */
interface SkillExecutionContract {
  readonly action: string;
  readonly provider?: string;
  readonly minimumRisk: string;
  readonly supportedRoutes: readonly string[];
  readonly credentialService?: string;
}

const CONTRACTS = new Map<string, SkillExecutionContract>(Object.entries(contracts));

const MINIMUM_RISKS = new Map<unknown, RiskLevel>([
  ['read', 'read_only'],
  ['navigate', 'navigation'],
  ['reversible_write', 'navigation'],
  ['state_change', 'state_change'],
  ['sensitive_state_change', 'state_change'],
  ['financial', 'financial'],
]);

export function minimumRiskForAction(action: unknown): RiskLevel | null {
  return MINIMUM_RISKS.get(actionDefinition(action)?.effect) ?? null;
}

export const isInstalledSkillIdentity = (id: string) => CONTRACTS.has(id);

/** A skill of the policy as this build runs it. Null for one that it has no contract for, or that breaks it. */
export function supportedHostedSkill(skill: SkillManifest, runtimeVersion: string): SkillManifest | null {
  const contract = CONTRACTS.get(skill.id);
  const routes = skill.executionPreference;
  const service = credentialServiceOf(skill);
  const isAdmitted =
    contract !== undefined &&
    runtimeIsCompatible(runtimeVersion, membersOf(skill.runtimeCompatibility).min) &&
    skill.action === contract.action &&
    actionDefinition(skill.action) !== null &&
    (skill.provider || undefined) === contract.provider &&
    riskRank(contract.minimumRisk) >= 0 &&
    riskRank(skill.risk) >= riskRank(contract.minimumRisk) &&
    routes.length > 0 &&
    routes.every((route) => contract.supportedRoutes.includes(route)) &&
    (!(service || routes.includes('api')) || service === (contract.credentialService ?? null));
  return isAdmitted ? { ...skill, source: 'hosted' } : null;
}

export function assertUnambiguousHostedSkills(skills: readonly SkillManifest[]): void {
  const seen = new Map<string, string>();
  for (const { id, provider, action } of skills) {
    const key = `${provider || ''}:${action}`;
    const first = seen.get(key);
    if (first) {
      throw new Error(
        `Hosted skills ${first} and ${id} both register ${key}. Keep one canonical skill contract.`,
      );
    }
    seen.set(key, id);
  }
}

/** A manifest that the user installed, with all that its author wrote. Throws for the first rule that it breaks. */
export function validateLocalManifest(value: unknown, file: string): SkillManifest {
  const skill = membersOf(value as Unread<SkillManifest>);
  const fault = localManifestFault(skill);
  if (fault) throw new Error(`Invalid skill manifest ${file}: ${fault}.`);
  return { ...(skill as unknown as SkillManifest), domains: listOf(skill.domains).map(String) };
}

function localManifestFault(skill: UnreadMembers<SkillManifest>): string | undefined {
  const { action, risk, composerVisible } = skill;
  const routes = listOf(skill.executionPreference);
  const missing = (['id', 'name', 'action', 'risk'] as const).find((field) => !isFilledText(skill[field]));
  if (missing) return `missing ${missing}`;
  if (routes.length === 0) return 'executionPreference must be a non-empty array';
  if (!isOneOf(risk, RISK_LEVELS)) return `unsupported risk ${risk}`;
  if (!['undefined', 'boolean'].includes(typeof composerVisible)) return 'composerVisible must be a boolean';
  const minimum = minimumRiskForAction(action);
  if (riskRank(risk) < riskRank(minimum)) return `${risk} cannot weaken ${action} below ${minimum}`;
  const unknown = routes.findIndex((route) => !isOneOf(route, executionPolicy.skillRoutes));
  if (unknown >= 0) return `unsupported execution route ${routes[unknown]}`;
  return schemaFault('inputSchema', skill.inputSchema) ?? schemaFault('outputSchema', skill.outputSchema);
}

function schemaFault(field: string, schema: unknown): string | undefined {
  if (schema === undefined) return undefined;
  const { type, properties = {}, required = [] } = membersOf(schema);
  if (type !== 'object' || !isRecord(properties)) return `${field} must be an object schema`;
  const namesFields = Array.isArray(required) && required.every((name) => typeof name === 'string');
  return namesFields ? undefined : `${field}.required must be an array of field names`;
}
