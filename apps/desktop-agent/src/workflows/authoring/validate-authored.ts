// Holds what the AI compiled to the skills that are installed. The first fault is thrown, in words for the user.

import { Ajv } from 'ajv';
import type { ReplyForms } from '#shared/ai/replies/forms.ts';

import { validateScoreWeights } from '#shared/catalog/score-weights.ts';
import {
  isFilledText,
  isOneOf,
  isRecord,
  type JsonRecord,
  listOf,
  matches,
  membersOf,
  textOf,
  type Unread,
  type UnreadMembers,
} from '#shared/checks.ts';
import { RISK_LEVELS } from '#shared/risk-levels.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type { InputSchema, WorkflowStep } from '#shared/workflows/definition.ts';
import { gravestRisk } from '../library/definitions.ts';
import { isBinding } from '../runs/bindings.ts';

const MOST_VALUES = 2000;
const DEEPEST = 20;

/** What a step's bindings may name. */
interface Reach {
  readonly inputs: JsonRecord;
  readonly earlierSteps: readonly string[];
  readonly iterates: boolean;
}

type Written = NonNullable<ReplyForms['authorWorkflowWithAI']['workflow']>;

export function validateAuthoredWorkflow(
  value: unknown,
  defaults: JsonRecord,
  skills: readonly SkillManifest[],
) {
  const members: Partial<Record<keyof Written, unknown>> = membersOf(value);
  const { name, steps: written, inputs: schema, apps = [], risk, executionPreference } = members;
  if (!isFilledText(name)) throw new Error('The draft needs a workflow name.');
  if (!Array.isArray(written) || written.length < 1 || written.length > 12) {
    throw new Error('The draft needs 1 to 12 supported steps.');
  }
  const inputs = inputSchema(schema, defaults);
  if (!Array.isArray(apps) || apps.length > 12 || !apps.every(isLabel))
    throw new Error('Invalid workflow app labels.');

  const steps: WorkflowStep[] = [];
  const used: SkillManifest[] = [];
  for (const step of listOf(written).map(readStep)) {
    const skill = skills.find(({ id }) => id === step.skillId);
    if (!skill)
      throw new Error(`The draft references an unavailable skill: ${textOf(step.skillId) || 'missing'}.`);
    const earlierSteps = steps.map(({ id }) => id);
    steps.push(
      authoredStep(step, skill, { inputs: inputs.properties, earlierSteps, iterates: Boolean(step.forEach) }),
    );
    used.push(skill);
    askAsSkillDoes(inputs.properties, membersOf(step.inputs), skill);
  }

  const routes = [...new Set(used.flatMap((skill) => skill.executionPreference))];
  const preferred = executionPreference ?? routes;
  if (!Array.isArray(preferred) || !preferred.every((route) => isOneOf(route, routes))) {
    throw new Error(
      'The compiled workflow requires an unavailable execution route. Refresh skills and retry.',
    );
  }
  return {
    schemaVersion: 2,
    name: name.trim().slice(0, 200),
    inputs,
    steps,
    risk: gravestRisk('read_only', risk, ...used.map((skill) => skill.risk)),
    executionPreference: [...preferred],
    apps: [...apps],
  };
}

function inputSchema(written: unknown, defaults: JsonRecord): InputSchema {
  const schema = structuredClone({ type: 'object', properties: {}, required: [], ...membersOf(written) });
  if (schema.type !== 'object' || !isRecord(schema.properties))
    throw new Error('Invalid workflow input schema.');
  for (const [name, field] of Object.entries(schema.properties)) {
    if (!isRecord(field)) throw new Error('Invalid workflow input field.');
    if (Object.hasOwn(defaults, name)) field.default = defaults[name];
    if ('default' in field && !conforms(field, field.default))
      throw new Error('Invalid workflow input default.');
  }
  conforms(schema, {});
  return { ...schema, type: 'object' };
}

/** Asks for an input as the action wants it that it goes straight into: a blog is chosen, not named. */
function askAsSkillDoes(asked: JsonRecord, given: JsonRecord, { inputSchema: wanted }: SkillManifest): void {
  for (const [field, binding] of Object.entries(given)) {
    const [, name = ''] = /^\$inputs\.([^.]+)$/.exec(textOf(binding)) ?? [];
    const { type, format, connectionProvider } = membersOf(wanted?.properties?.[field]);
    const input = membersOf(asked[name]);
    if (format && (input.type ?? 'string') === type)
      Object.assign(input, { format }, connectionProvider && { connectionProvider });
  }
}

const readStep = (step: unknown) => membersOf(step as Unread<WorkflowStep>);

function authoredStep(step: UnreadMembers<WorkflowStep>, skill: SkillManifest, reach: Reach): WorkflowStep {
  const { id, name, inputs, forEach, when, inputLabels = {} } = step;
  if (!matches(id, /^[\w-]{1,160}$/) || reach.earlierSteps.includes(id)) {
    throw new Error('Draft step identifiers must be unique.');
  }
  if (!isRecord(inputs)) throw new Error('Each draft step needs input mappings.');
  checkMappings(inputs, skill, reach);
  validateScoreWeights(inputs.scoreWeights);
  if (forEach) {
    if (!isBinding(forEach) || /^\$(item|index)(\.|$)/.test(forEach)) {
      throw new Error('Invalid workflow iteration binding.');
    }
    checkBinding(forEach, reach);
  }
  if (when) throw new Error('Conditional authoring is not supported yet; describe sequential steps.');
  if (!isOneOf(skill.risk, RISK_LEVELS)) throw new Error('Invalid installed skill risk.');
  if (!isFilledText(name, 200)) throw new Error('Invalid compiled step label.');
  if (!areLabelsOf(inputLabels, inputs)) throw new Error('Invalid compiled input labels.');
  return structuredClone({
    id,
    name,
    skillId: skill.id,
    inputLabels,
    inputs,
    ...(isBinding(forEach) && { forEach }),
  });
}

function checkMappings(inputs: JsonRecord, skill: SkillManifest, reach: Reach): void {
  const fields = skill.inputSchema?.properties ?? {};
  for (const field of listOf(skill.inputSchema?.required).map(textOf)) {
    const isGiven = Object.hasOwn(inputs, field) || membersOf(fields[field]).default !== undefined;
    if (!isGiven) throw new Error(`${skill.name} needs ${field}.`);
  }

  let visited = 0;
  function walk(value: unknown, depth: number): void {
    if (++visited > MOST_VALUES || depth > DEEPEST)
      throw new Error('Workflow input mappings are too complex.');
    if (isBinding(value)) checkBinding(value, reach);
    else if (typeof value === 'object' && value !== null)
      for (const one of Object.values(value)) walk(one, depth + 1);
  }
  for (const [name, value] of Object.entries(inputs)) {
    if (!Object.hasOwn(fields, name)) throw new Error(`${skill.name} does not support the input ${name}.`);
    walk(value, 0);
    if (!isBinding(value) && !conforms(membersOf(fields[name]), value)) {
      throw new Error(`Invalid ${name} for ${skill.name}.`);
    }
  }
}

function checkBinding(binding: string, { inputs, earlierSteps, iterates }: Reach): void {
  const path = binding.split('.');
  if (path.some((part) => ['', '__proto__', 'prototype', 'constructor'].includes(part))) {
    throw new Error('Invalid workflow binding.');
  }
  const [root, name = '', member] = path;
  const resolves =
    (root === '$inputs' && Object.hasOwn(inputs, name)) ||
    (root === '$steps' && earlierSteps.includes(name) && member !== undefined) ||
    (iterates && (root === '$item' || binding === '$index'));
  if (!resolves) throw new Error(`Unresolved workflow binding: ${binding}.`);
}

/** Throws for what is no schema. Each has a validator of its own, which would otherwise keep them all. */
function conforms(schema: object, value: unknown): boolean {
  return new Ajv({ strict: false, validateFormats: false }).validate(schema, value);
}

const isLabel = (value: unknown): value is string => typeof value === 'string' && value.length <= 200;

function areLabelsOf(labels: unknown, inputs: JsonRecord): labels is Record<string, string> {
  return (
    isRecord(labels) &&
    Object.entries(labels).every(([name, text]) => Object.hasOwn(inputs, name) && isLabel(text))
  );
}
