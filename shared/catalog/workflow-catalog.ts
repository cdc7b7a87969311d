import { WORKFLOW_ICON_KEYS } from '../policy/workflow-library-policy.ts';
import type { ActionName } from '../turns/action-names.ts';
import { createCatalogContract, type SignedCatalog } from './catalog-contract.ts';
import {
  FIRST_PARTY_AGENT_ID,
  flag,
  identifier,
  type JsonSchema,
  list,
  oneOf,
  pattern,
  record,
  text,
} from './json-schema.ts';
import {
  hasRepeatedSteps,
  launchMode,
  requireWorkflowInputs,
  stepsSchema,
  type WorkflowDefinition,
  type WorkflowStep,
  workflowSchema,
} from './workflow-definition.ts';

/** The ready-made workflows of the library. */
export type WorkflowCatalog = SignedCatalog<'workflows', WorkflowCatalogEntry>;

export interface WorkflowCatalogEntry extends Omit<WorkflowDefinition, 'inputs' | 'steps'> {
  readonly inputs?: WorkflowDefinition['inputs'];
  readonly steps: readonly CatalogWorkflowStep[];
  readonly domain?: string;
  readonly category?: string;
  readonly safetyLabel?: string;
  readonly priority?: number;
  /** The action of the desktop that the workflow stands for. */
  readonly action?: ActionName;
  readonly appIdentity?: (typeof WORKFLOW_ICON_KEYS)[number];
  readonly inputCollection?: InputCollection;
  readonly executionPreference?: readonly string[];
  /** Sites of services that must be connected for the workflow to be of any use. */
  readonly requiresConnectedDomains?: readonly string[];
  readonly agentId?: string;
  readonly confirmation?: WorkflowConfirmation;
  /** When the browser suggests the workflow. */
  readonly browserSuggestion?: {
    readonly scope?: 'any_page' | 'content_page';
    readonly label?: string;
    readonly prompt?: string;
    readonly domains?: readonly string[];
  };
}

export interface CatalogWorkflowStep extends WorkflowStep {
  /** The step is left out unless the list that `source` names has this entry. */
  readonly when?: { readonly source: string; readonly includes: string };
}

/** Asks for everything that is missing at once, to be answered in the person's own words. */
export interface InputCollection {
  readonly mode: 'natural_language';
  readonly prepare?: 'calendar_invite';
  /** The input that receives the answer. */
  readonly field: string;
  readonly title?: string;
  readonly detail: string;
  readonly label: string;
  readonly placeholder: string;
  readonly confirmLabel: string;
}

/** How the person is asked before a step that needs their approval. */
export interface WorkflowConfirmation {
  readonly title?: string;
  readonly message?: string;
  readonly confirmLabel?: string;
  readonly tone?: 'danger' | 'default';
  readonly final?: boolean;
  /** Ask just before each such step, not once before the first. */
  readonly timing?: 'before_step';
}

const note = text(4_000, 0);
const notes = list(note, 30);

const contract = createCatalogContract<'workflows', WorkflowCatalogEntry>({
  ...workflowCatalogForm({
    browserContextInput: identifier,
    action: pattern('^[a-z][a-z0-9_]{0,100}$'),
    confirmation: confirmationSchema({ timing: oneOf('before_step') }),
  }),
  unsupported: 'Unsupported workflow catalog definition.',
  requireEntry(workflow, isRepeated) {
    requireWorkflow(workflow, isRepeated);
    requireWorkflowInputs(workflow, 'Workflow browser context input must reference a URL field.');
  },
});

export const validateWorkflowCatalogSource = contract.validateSource;
export const validateWorkflowCatalog = contract.validate;
export const canonicalWorkflowCatalog = contract.canonical;

/** What the catalogs of all versions have in common. */
export function workflowCatalogForm(ownFields: Readonly<Record<string, JsonSchema>>) {
  const when = record({ source: note, includes: note });
  const entry = workflowSchema(
    { steps: stepsSchema(0, { when }) },
    {
      launchMode,
      inputs: { type: 'object' },
      domain: note,
      category: note,
      safetyLabel: text(120, 0),
      priority: { type: 'integer', minimum: 0, maximum: 1_000 },
      appIdentity: oneOf(...WORKFLOW_ICON_KEYS),
      inputCollection: record(
        {
          mode: oneOf('natural_language'),
          field: pattern('^[a-z][A-Za-z0-9]{0,79}$'),
          detail: note,
          label: note,
          placeholder: note,
          confirmLabel: note,
        },
        { prepare: oneOf('calendar_invite'), title: note },
      ),
      executionPreference: notes,
      requiresConnectedDomains: notes,
      agentId: pattern(FIRST_PARTY_AGENT_ID),
      browserSuggestion: record(
        {},
        { scope: oneOf('any_page', 'content_page'), label: note, prompt: note, domains: notes },
      ),
      ...ownFields,
    },
  );
  return {
    list: 'workflows',
    most: 300,
    entry,
    time: note,
    invalidLifetime: 'Invalid workflow catalog lifetime.',
  } as const;
}

export function confirmationSchema(ownFields: Readonly<Record<string, JsonSchema>> = {}): JsonSchema {
  const texts = { title: note, message: note, confirmLabel: note };
  return record({}, { ...texts, tone: oneOf('danger', 'default'), final: flag, ...ownFields });
}

export function requireWorkflow(workflow: WorkflowCatalogEntry, isRepeated: boolean): void {
  const hasNothingToDo = workflow.steps.length === 0 && workflow.launchMode !== 'agent';
  if (isRepeated || hasNothingToDo || hasRepeatedSteps(workflow)) {
    throw new Error('Invalid workflow catalog entry.');
  }
}
