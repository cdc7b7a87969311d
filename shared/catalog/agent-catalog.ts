import { hasRepeats } from '../checks.ts';
import { NATIVE_AGENTS } from './agent-interactions.ts';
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
  requireWorkflowInputs,
  type WorkflowDefinition,
  workflowDefinitionSchema,
} from './workflow-definition.ts';

/** The agents that we publish ourselves. */
export type AgentCatalog = SignedCatalog<'agents', AgentCatalogEntry>;

export interface AgentCatalogEntry {
  readonly id: string;
  readonly version: string;
  readonly publisher: { readonly id: 'orvanta'; readonly name: string; readonly type: 'first_party' };
  readonly name: string;
  readonly category: string;
  readonly description: string;
  readonly launchLabel: string;
  readonly icon: string;
  readonly facts: readonly string[];
  /** Shown as long as the agent is a preview. */
  readonly hint: string;
  /** One that is coming soon can be looked at, but not run. */
  readonly availability: 'available' | 'coming_soon';
  readonly preinstalled: boolean;
  /** How the agent runs. The desktop may not know every way. */
  readonly interaction: string;
  readonly requiredCapabilities: readonly string[];
  readonly secondaryActions: readonly {
    readonly id: string;
    readonly label: string;
    readonly kind: string;
  }[];
  readonly entrypoint?: AgentEntrypoint;
  readonly workflow?: WorkflowDefinition;
}

export type AgentEntrypoint =
  | { readonly type: 'workflow'; readonly workflowId: string }
  | { readonly type: 'native'; readonly action: (typeof NATIVE_AGENTS)[number] };

export const workflowEntrypoint = record({ type: oneOf('workflow'), workflowId: identifier });
const nativeEntrypoint = record({ type: oneOf('native'), action: oneOf(...NATIVE_AGENTS) });

const contract = createCatalogContract<'agents', AgentCatalogEntry>({
  ...agentCatalogForm({ anyOf: [workflowEntrypoint, nativeEntrypoint] }, workflowDefinitionSchema),
  unsupported: 'Unsupported agent catalog definition.',
  requireEntry(agent, isRepeated) {
    requireAgent(agent, isRepeated, (workflow) =>
      requireWorkflowInputs(workflow, 'Agent browser context input must reference a URL field.'),
    );
  },
});

export const validateAgentCatalogSource = contract.validateSource;
export const validateAgentCatalog = contract.validate;
export const canonicalAgentCatalog = contract.canonical;

/** What the catalogs of all versions have in common. */
export function agentCatalogForm(entrypoint: JsonSchema, workflow: JsonSchema) {
  const entry = record(
    {
      id: pattern(FIRST_PARTY_AGENT_ID, 160),
      version: pattern('^\\d+\\.\\d+\\.\\d+$', 40),
      publisher: record({ id: oneOf('orvanta'), name: text(100), type: oneOf('first_party') }),
      name: text(160),
      category: text(80),
      description: text(2_000),
      launchLabel: text(80),
      icon: identifier,
      facts: { ...list(text(120), 8), uniqueItems: true },
      hint: text(500),
      availability: oneOf('available', 'coming_soon'),
      preinstalled: flag,
      interaction: identifier,
      requiredCapabilities: { ...list(identifier, 30), uniqueItems: true },
      secondaryActions: list(record({ id: identifier, label: text(80), kind: identifier }), 3),
    },
    { entrypoint, workflow },
  );
  return {
    list: 'agents',
    most: 100,
    entry,
    time: text(40),
    invalidLifetime: 'Invalid agent catalog lifetime.',
  } as const;
}

export function requireAgent(
  agent: AgentCatalogEntry,
  isRepeated: boolean,
  requireInputs?: (workflow: WorkflowDefinition) => void,
): void {
  if (isRepeated) throw new Error('Duplicate agent catalog ID.');
  requireMatchingEntrypoint(agent);
  if (agent.workflow) {
    if (hasRepeatedSteps(agent.workflow)) throw new Error('Duplicate agent workflow step.');
    requireInputs?.(agent.workflow);
  }
  if (hasRepeats(agent.secondaryActions.map(({ id }) => id))) throw new Error('Duplicate agent action.');
}

function requireMatchingEntrypoint(agent: AgentCatalogEntry): void {
  const { availability, entrypoint, interaction, preinstalled, workflow } = agent;
  if (availability === 'coming_soon') {
    if (workflow || entrypoint || preinstalled) throw new Error('Preview agents cannot execute.');
    return;
  }
  if (entrypoint?.type === 'native') {
    if (interaction !== entrypoint.action || workflow) {
      throw new Error('Native agent requires a matching device action.');
    }
    return;
  }
  if (!workflow || entrypoint?.workflowId !== workflow.id) {
    throw new Error('Agent requires a matching workflow definition.');
  }
}
