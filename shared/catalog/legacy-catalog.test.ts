import { expect, test } from 'vitest';

import { exampleCatalogs } from './example/example-catalogs.ts';
import {
  canonicalLegacyWorkflowCatalog,
  validateLegacyAgentCatalogSource,
  validateLegacyWorkflowCatalogSource,
} from './legacy-catalog.ts';
import { canonicalWorkflowCatalog } from './workflow-catalog.ts';

const { agents, workflows } = exampleCatalogs;
const [workflowAgent, nativeAgent] = agents.agents;
const { launchMode, ...agentWorkflow } = workflowAgent!.workflow!;
const [workflow] = workflows.workflows;

test('knows less of an agent than the current catalog', () => {
  const accept = (agent: unknown) =>
    validateLegacyAgentCatalogSource({ schemaVersion: 1, agents: [agent] }).agents;
  const running = (changes: object) => ({ ...workflowAgent, workflow: { ...agentWorkflow, ...changes } });

  const agent = running({ inputs: {} });
  expect(accept(agent)).toEqual([agent]);
  for (const refused of [
    nativeAgent,
    running({ launchMode }),
    running({ browserContextInput: 'a' }),
    running({ steps: [] }),
  ]) {
    expect(() => accept(refused)).toThrow('Unsupported legacy agent catalog definition.');
  }
  expect(() => accept(running({ id: 'another' }))).toThrow('Agent requires a matching workflow definition.');
});

test('knows less of a workflow than the current catalog', () => {
  const accept = (changes: object) =>
    validateLegacyWorkflowCatalogSource({ schemaVersion: 1, workflows: [{ ...workflow, ...changes }] });

  expect(() => accept({ steps: [], launchMode: 'agent', inputs: {} })).not.toThrow();
  for (const refused of [
    { action: 'play_music' },
    { browserContextInput: 'a' },
    { confirmation: { timing: 'before_step' } },
  ]) {
    expect(() => accept(refused)).toThrow('Unsupported legacy workflow catalog definition.');
  }
  expect(() => accept({ steps: [] })).toThrow('Invalid workflow catalog entry.');
});

test('signs what is valid under both contracts alike', () => {
  const signing = { revision: '0'.repeat(64), issuedAt: '2026-01-01', expiresAt: '2026-01-02' };
  const catalog = { schemaVersion: 1, workflows: [workflow], ...signing };
  expect(canonicalLegacyWorkflowCatalog(catalog)).toBe(canonicalWorkflowCatalog(catalog));
});
