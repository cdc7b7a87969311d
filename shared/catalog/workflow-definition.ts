import { hasRepeats, type JsonRecord, membersOf } from '../checks.ts';
import { RISK_LEVELS, type RiskLevel } from '../risk-levels.ts';
import { anyRecord, identifier, type JsonSchema, list, oneOf, record, text } from './json-schema.ts';
import { validateWorkflowInputDisplay, type WorkflowInputSchema } from './workflow-input-display.ts';

export interface WorkflowDefinition {
  readonly schemaVersion: 2;
  readonly id: string;
  readonly name: string;
  readonly command: string;
  readonly description?: string;
  readonly instructions?: string;
  /** An agent carries the workflow out, so that it may go without steps. */
  readonly launchMode?: 'agent';
  readonly risk: RiskLevel;
  /** The input that receives the address of the current page. */
  readonly browserContextInput?: string;
  readonly inputs: WorkflowInputSchema;
  readonly steps: readonly WorkflowStep[];
}

export interface WorkflowStep {
  readonly id: string;
  readonly name?: string;
  readonly skillId: string;
  /** Values, and bindings to inputs and earlier steps. */
  readonly inputs: JsonRecord;
  /** The list that the step is repeated for. */
  readonly forEach?: string;
}

/** Members of every workflow, to which each kind of catalog adds its own. */
export function workflowSchema(
  required: Readonly<Record<string, JsonSchema>>,
  optional: Readonly<Record<string, JsonSchema>> = {},
): JsonSchema {
  return record(
    {
      schemaVersion: oneOf(2),
      id: identifier,
      name: text(160),
      command: text(8_000),
      risk: oneOf(...RISK_LEVELS),
      ...required,
    },
    { description: text(4_000), instructions: text(16_000), ...optional },
  );
}

export function stepsSchema(fewest: number, optional: Readonly<Record<string, JsonSchema>> = {}): JsonSchema {
  const step = record(
    { id: identifier, skillId: identifier, inputs: anyRecord },
    { name: text(160), forEach: text(300), ...optional },
  );
  return list(step, 30, fewest);
}

export const launchMode = oneOf('agent');

/** The workflow that an agent runs. */
export const workflowDefinitionSchema = workflowSchema(
  { inputs: anyRecord, steps: stepsSchema(0) },
  { launchMode, browserContextInput: identifier },
);

export function hasRepeatedSteps({ steps }: Pick<WorkflowDefinition, 'steps'>): boolean {
  return hasRepeats(steps.map(({ id }) => id));
}

/** Throws unless the inputs can be shown, and the one for the current page takes an address. */
export function requireWorkflowInputs(
  { browserContextInput, inputs }: Partial<Pick<WorkflowDefinition, 'browserContextInput' | 'inputs'>>,
  notAnAddress: string,
): void {
  if (browserContextInput !== undefined) {
    const field = membersOf(inputs?.properties)[browserContextInput];
    if (membersOf(field).format !== 'uri') throw new Error(notAnAddress);
  }
  if (inputs !== undefined) validateWorkflowInputDisplay(inputs);
}
