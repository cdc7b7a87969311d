import { isOneOf, isRecord, type JsonRecord, withoutAbsent } from '../checks.ts';
import { deepFreeze } from '../deep-freeze.ts';
import { SKILL_ROUTES, type SkillRoute } from '../policy/execution-policy.ts';
import { RISK_LEVELS, type RiskLevel } from '../risk-levels.ts';
import { type ActionName, actionFrom } from '../turns/action-names.ts';
import { boundedText, boundedTexts, identifier } from './package-values.ts';

/**
 * The ways in which authors write that a skill has no provider. It stays as it was written: signatures cover
 * it.
 */
const NO_PROVIDER = [undefined, null, false, 0, ''] as const;

/** What a skill does and in which ways it may run. */
export interface SkillManifest {
  readonly id: string;
  readonly name: string;
  /** The desktop's action that carries the skill out. */
  readonly action: ActionName;
  /** The service that the skill acts on. */
  readonly provider?: string | (typeof NO_PROVIDER)[number];
  readonly risk: RiskLevel;
  readonly domains: readonly string[];
  readonly executionPreference: readonly SkillRoute[];
  readonly inputSchema?: ObjectSchema;
  readonly outputSchema?: ObjectSchema;

  // Unchecked, as whatever else its author wrote.
  readonly schemaVersion?: unknown;
  readonly source?: unknown;
  readonly priority?: unknown;
  readonly composerVisible?: unknown;
  readonly api?: { readonly credentialService?: unknown };
  readonly browserWorkflow?: { readonly url?: unknown };
  readonly runtimeCompatibility?: { readonly min?: unknown };
}

export interface ObjectSchema {
  readonly type: 'object';
  readonly properties?: JsonRecord;
  readonly [keyword: string]: unknown;
}

/** An immutable copy with the known fields normalised; throws the first fault it finds. */
export function validateSkillManifest(value: unknown): SkillManifest {
  if (!isRecord(value)) throw new Error('Skill manifest is invalid.');
  const copy: JsonRecord = JSON.parse(JSON.stringify(value));

  // The first fault names the refusal, so the fields are read in a fixed order.
  const id = identifier(copy.id, 'Skill id');
  const action = actionFrom(identifier(copy.action, 'Skill action'));
  const provider = isOneOf(copy.provider, NO_PROVIDER)
    ? copy.provider
    : identifier(copy.provider, 'Skill provider');
  const risk = riskLevel(copy.risk);
  const executionPreference = skillRoutes(copy.executionPreference);
  const domains = boundedTexts(copy.domains ?? [], 20, 255, 'skill domain').map(skillDomain);
  const inputSchema = objectSchema(copy.inputSchema, 'Skill input schema');
  const outputSchema = objectSchema(copy.outputSchema, 'Skill output schema');
  const name = boundedText(copy.name, 160, 'Skill name');

  return deepFreeze(
    withoutAbsent({
      ...copy,
      id,
      name,
      action,
      provider,
      risk,
      domains,
      executionPreference,
      inputSchema,
      outputSchema,
    }),
  );
}

function riskLevel(value: unknown): RiskLevel {
  if (!isOneOf(value, RISK_LEVELS)) throw new Error('Skill risk is invalid.');
  return value;
}

function skillRoutes(value: unknown): SkillRoute[] {
  const routes = boundedTexts(value, 3, 20, 'execution preference');
  if (routes.length === 0 || !routes.every((route) => isOneOf(route, SKILL_ROUTES))) {
    throw new Error('Skill execution preference is invalid.');
  }
  return routes;
}

function skillDomain(text: string): string {
  const domain = text.toLowerCase().replace(/^www\./, '');
  if (!/^[a-z0-9.-]+$/.test(domain) || !domain.includes('.')) throw new Error('Skill domain is invalid.');
  return domain;
}

function objectSchema(value: unknown, label: string): ObjectSchema | undefined {
  if (value !== undefined && !isObjectSchema(value)) throw new Error(`${label} must be an object schema.`);
  return value;
}

function isObjectSchema(value: unknown): value is ObjectSchema {
  return (
    isRecord(value) &&
    value.type === 'object' &&
    (value.properties === undefined || isRecord(value.properties))
  );
}
