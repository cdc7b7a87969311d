import {
  type AgentCatalogEntry,
  agentCatalogForm,
  requireAgent,
  workflowEntrypoint,
} from './agent-catalog.ts';
import { createCatalogContract } from './catalog-contract.ts';
import { anyRecord } from './json-schema.ts';
import {
  confirmationSchema,
  requireWorkflow,
  type WorkflowCatalogEntry,
  workflowCatalogForm,
} from './workflow-catalog.ts';
import { stepsSchema, workflowSchema } from './workflow-definition.ts';

/** The catalogs as clients read them that don't name a version. This desktop asks for the current ones. */

const agents = createCatalogContract<'agents', AgentCatalogEntry>({
  ...agentCatalogForm(workflowEntrypoint, workflowSchema({ inputs: anyRecord, steps: stepsSchema(1) })),
  unsupported: 'Unsupported legacy agent catalog definition.',
  requireEntry: requireAgent,
});

export const validateLegacyAgentCatalogSource = agents.validateSource;
export const validateLegacyAgentCatalog = agents.validate;
export const canonicalLegacyAgentCatalog = agents.canonical;

const workflows = createCatalogContract<'workflows', WorkflowCatalogEntry>({
  ...workflowCatalogForm({ confirmation: confirmationSchema() }),
  unsupported: 'Unsupported legacy workflow catalog definition.',
  requireEntry: requireWorkflow,
});

export const validateLegacyWorkflowCatalogSource = workflows.validateSource;
export const validateLegacyWorkflowCatalog = workflows.validate;
export const canonicalLegacyWorkflowCatalog = workflows.canonical;
