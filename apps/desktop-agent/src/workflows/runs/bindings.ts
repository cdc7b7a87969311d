// Turns what a step declares into values, and tells whether they are complete. Nothing here changes a run.
import { isRecord, type JsonRecord, listOf, matches, membersOf, textOf } from '#shared/checks.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import { isEmailAddress } from '#shared/text/email-address.ts';
import type { WorkflowRun, WorkflowStep } from '#shared/workflows/contract.ts';

type RunValues = Pick<WorkflowRun, 'inputs' | 'output'>;

/** The item that a step with `forEach` is at. */
export interface ItemContext {
  readonly item?: unknown;
  readonly index?: number;
}

/** The value with each binding replaced. A member whose binding finds nothing is left out. */
export function resolveBindings(value: unknown, run: RunValues, context: ItemContext = {}): unknown {
  if (Array.isArray(value)) return value.map((one) => resolveBindings(one, run, context));
  if (isRecord(value)) {
    const members = Object.entries(value).map(([name, one]) => [name, resolveBindings(one, run, context)]);
    return Object.fromEntries(members.filter(([, one]) => one !== undefined));
  }
  if (!isBinding(value)) return value;
  const path = value.slice(1).split('.').filter(Boolean);
  const roots = { inputs: run.inputs, steps: run.output, ...context };
  return path.length > 0 ? path.reduce(ownMember, roots) : undefined;
}

export const isBinding = (value: unknown): value is string => matches(value, /^\$/);

function ownMember(holder: unknown, name: string): unknown {
  return Object.getOwnPropertyDescriptor(holder ?? {}, name)?.value;
}

export function resolveStepInputs(
  step: WorkflowStep,
  skill: SkillManifest,
  run: RunValues,
  context?: ItemContext,
) {
  return applySchemaDefaults(skill.inputSchema, resolveBindings(step.inputs, run, context));
}

/** The ids of the steps whose outputs a step binds to. */
export function boundStepIds({ inputs, forEach, when }: WorkflowStep): string[] {
  const within = (value: unknown): string[] => {
    if (matches(value, /^\$steps\./)) return value.split('.').slice(1, 2);
    return typeof value === 'object' && value !== null ? Object.values(value).flatMap(within) : [];
  };
  return within([inputs, forEach, when?.source]);
}

export function stepIsActive({ when }: WorkflowStep, run: RunValues): boolean {
  return (
    !when || listOf(resolveBindings(when.source, run)).some((one) => String(one) === String(when.includes))
  );
}

/** A copy of the input in which what is absent, null or the empty text has the schema's default. */
export function applySchemaDefaults(schema: unknown, input: unknown): JsonRecord {
  const filled = { ...membersOf(input) };
  for (const [name, property] of Object.entries(membersOf(membersOf(schema).properties))) {
    const fallback = membersOf(property).default;
    if (fallback !== undefined && (filled[name] ?? '') === '') filled[name] = structuredClone(fallback);
  }
  return filled;
}

/** The required fields that have no usable value. */
export function missingSchemaFields(schema: unknown, input: JsonRecord): string[] {
  const { required, properties } = membersOf(schema);
  return listOf(required)
    .map(textOf)
    .filter((name) => isMissing(input[name], membersOf(membersOf(properties)[name])));
}

function isMissing(value: unknown, { minItems = 0, format }: JsonRecord): boolean {
  if (value === undefined || value === null || matches(value, /^\s*$/)) return true;
  if (Array.isArray(value) && value.length < Number(minItems)) return true;
  if (format === 'email') return !(typeof value === 'string' && isEmailAddress(value));
  return format === 'uri' && !isHttpsUrl(value);
}

function isHttpsUrl(value: unknown): boolean {
  const url = URL.parse(textOf(value).trim());
  return url?.protocol === 'https:' && /[.:]|^localhost$/.test(url.hostname);
}
