// The steps of the builder, and how they become the definition that is saved.
import { type JsonRecord, listOf, membersOf, textOf } from '#shared/checks.ts';
import { RISK_LEVELS } from '#shared/risk-levels.ts';
import type { ListedSkill } from '#shared/skills/contract.ts';
import type { WorkflowFields } from '#shared/workflows/contract.ts';
import { inputLabel } from '#shared/workflows/input-labels.ts';

export interface BuilderStep {
  readonly id: string;
  /** Absent until an action is chosen. */
  readonly skill?: ListedSkill | undefined;
  /** What the user chose for an input: `input:FIELD`, `step:ID:OUTPUT` or `default`. */
  readonly mappings: Readonly<Record<string, string>>;
}

/** One input of a step, and where its value may come from. */
export interface MappingRow {
  readonly field: string;
  readonly schema: JsonRecord;
  readonly label: string;
  readonly isRequired: boolean;
  readonly options: readonly { readonly value: string; readonly label: string }[];
  /** Always one of the options, also when the step that supplied it has been moved or removed. */
  readonly value: string;
}

const fieldsOf = (schema: ListedSkill['inputSchema']) =>
  Object.entries(schema?.properties ?? {}).map(([name, field]) => [name, membersOf(field)] as const);

export function workflowComposerMappingRows(steps: readonly BuilderStep[], position: number): MappingRow[] {
  const { skill, mappings = {} } = steps[position] ?? {};
  const outputs = steps.slice(0, position).flatMap((earlier) =>
    fieldsOf(earlier.skill?.outputSchema).map(([name, schema]) => ({
      value: `step:${earlier.id}:${name}`,
      label: `${earlier.skill?.name} → ${inputLabel(name, schema)}`,
      schema,
    })),
  );
  return fieldsOf(skill?.inputSchema).map(([field, schema]) => {
    const label = inputLabel(field, schema);
    const isRequired = listOf(skill?.inputSchema?.required).includes(field);
    const hasDefault = schema.default !== undefined;
    const ask = { value: `input:${field}`, label: `Ask when run — ${label}` };
    const unbound = { value: 'default', label: hasDefault ? 'Use action default' : 'Leave unset' };
    const options = [
      ask,
      ...outputs.filter((output) => areCompatible(output.schema, schema)),
      ...(hasDefault || !isRequired ? [unbound] : []),
    ];
    // A draft, say, is handed on by an id that nobody could type.
    const handedOn = outputs.findLast(({ value }) => value.endsWith(`:${field}`));
    const wanted = mappings[field] ?? (handedOn ?? (hasDefault && !isRequired ? unbound : ask)).value;
    const { value } = options.find((option) => option.value === wanted) ?? ask;
    return { field, schema, label, isRequired, options, value };
  });
}

function areCompatible(one: JsonRecord, other: JsonRecord): boolean {
  const typesOf = ({ type }: JsonRecord) => [type ?? 'string'].flat();
  return typesOf(one).some((type) => typesOf(other).includes(type));
}

export function composedWorkflowDefinition(name: string, steps: readonly BuilderStep[]): WorkflowFields {
  const properties = new Map<string, JsonRecord>();
  const required = new Set<string>();

  /** The input of a field. Those of one name and type share one, which is asked for once. */
  function inputFor({ field, schema, isRequired }: MappingRow, skillId: string): string {
    const prefix =
      textOf(skillId.split('.')[0])
        .replace(/[^a-z0-9]+/gi, '_')
        .toLowerCase() || 'step';
    const isTaken = !areCompatible(properties.get(field) ?? schema, schema);
    let input = isTaken ? `${prefix}_${field}` : field;
    for (let count = 2; isTaken && properties.has(input); count++) input = `${prefix}_${field}_${count}`;
    // A run asks only for what is required or marked so.
    properties.set(input, isRequired ? schema : { ...schema, collect: true });
    if (isRequired) required.add(input);
    return input;
  }

  const composed = steps.flatMap(({ id, skill }, position) => {
    if (!skill) return [];
    const bindings = workflowComposerMappingRows(steps, position).flatMap((row) => {
      if (row.value === 'default') return [];
      const [, stepId, output] = /^step:([^:]+):(.*)$/s.exec(row.value) ?? [];
      return [[row.field, stepId ? `$steps.${stepId}.${output}` : `$inputs.${inputFor(row, skill.id)}`]];
    });
    return [{ id, name: skill.name, skillId: skill.id, inputs: Object.fromEntries(bindings) }];
  });

  const [provider, another] = new Set(steps.flatMap(({ skill }) => skill?.provider || []));
  return {
    name: name.trim(),
    command: name.trim(),
    domain: provider && !another ? provider : 'multi-app',
    risk: RISK_LEVELS.findLast((risk) => steps.some(({ skill }) => skill?.risk === risk)) ?? 'read_only',
    inputs: { type: 'object', properties: Object.fromEntries(properties), required: [...required] },
    steps: composed,
  };
}
