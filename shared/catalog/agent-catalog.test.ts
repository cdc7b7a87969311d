import { expect, test } from 'vitest';

import { validateAgentCatalog, validateAgentCatalogSource } from './agent-catalog.ts';
import { exampleCatalogs } from './example/example-catalogs.ts';

const source = exampleCatalogs.agents;
const [workflowAgent, nativeAgent, preview] = source.agents;
const workflow = workflowAgent!.workflow!;
const [step] = workflow.steps;
const signing = { revision: '0'.repeat(64), issuedAt: '2026-01-01', expiresAt: '2026-01-02' };

/** The workflow agent with changes to its workflow. */
const running = (changes: object) => ({ ...workflowAgent, workflow: { ...workflow, ...changes } });
const nested = (levels: number): unknown => (levels === 0 ? 1 : { a: nested(levels - 1) });
const withStepInputs = (inputs: unknown) => running({ steps: [{ ...step, inputs }] });
const urlField = (format?: string) => ({
  browserContextInput: 'page',
  inputs: { type: 'object', properties: { page: { type: 'string', format } }, required: [] },
});

const UNSUPPORTED = 'Unsupported agent catalog definition.';
const MISMATCHED_NATIVE = 'Native agent requires a matching device action.';
const MISMATCHED_WORKFLOW = 'Agent requires a matching workflow definition.';
const PREVIEW = 'Preview agents cannot execute.';

test('gives a copy of a valid catalog', () => {
  const accepted = validateAgentCatalogSource(source);
  expect(accepted).toEqual(source);
  expect(accepted.agents[0]).not.toBe(source.agents[0]);
});

test.each([
  { ...preview, name: '😀'.repeat(160) },
  { ...nativeAgent, version: '10.0.12' },
  running({ steps: [] }),
  running(urlField('uri')),
  // The inputs of a step lie six levels below the catalog, and twenty are the limit.
  withStepInputs(nested(14)),
])('accepts agent %#', (agent) => {
  expect(() => validateAgentCatalogSource({ schemaVersion: 1, agents: [agent] })).not.toThrow();
});

test.each<[agent: object, message: string]>([
  [{ ...preview, name: '😀'.repeat(161) }, UNSUPPORTED],
  [{ ...preview, surprise: 1 }, UNSUPPORTED],
  [{ ...preview, id: 'travel' }, UNSUPPORTED],
  [{ ...preview, id: 'orvanta.Travel' }, UNSUPPORTED],
  [{ ...preview, version: '1.0.0-beta' }, UNSUPPORTED],
  [{ ...preview, facts: ['a', 'a'] }, UNSUPPORTED],
  [{ ...preview, preinstalled: true }, PREVIEW],
  [{ ...preview, entrypoint: nativeAgent!.entrypoint }, PREVIEW],
  [{ ...nativeAgent, interaction: 'workflow' }, MISMATCHED_NATIVE],
  [{ ...nativeAgent, workflow }, MISMATCHED_NATIVE],
  [{ ...workflowAgent, entrypoint: undefined }, MISMATCHED_WORKFLOW],
  [{ ...workflowAgent, workflow: undefined }, MISMATCHED_WORKFLOW],
  [running({ id: 'another' }), MISMATCHED_WORKFLOW],
  [running({ steps: [step, step] }), 'Duplicate agent workflow step.'],
  [running(urlField('email')), 'Agent browser context input must reference a URL field.'],
  [running({ inputs: {} }), 'Unsupported workflow input display schema.'],
  [withStepInputs(nested(15)), 'Agent catalog nesting exceeds the limit.'],
  [withStepInputs({ a: [{ constructor: 1 }] }), 'Unsafe agent data key.'],
  [withStepInputs(JSON.parse('{"__proto__":{}}')), 'Unsafe agent data key.'],
  [
    { ...workflowAgent, secondaryActions: [0, 1].map(() => ({ id: 'a', label: 'A', kind: 'launch' })) },
    'Duplicate agent action.',
  ],
])('refuses agent %#', (agent, message) => {
  expect(() => validateAgentCatalogSource({ schemaVersion: 1, agents: [agent] })).toThrow(message);
});

test('holds the catalog to its size, its ids and its times', () => {
  const agents = Array.from({ length: 101 }, (_, index) => ({ ...preview, id: `orvanta.a${index}` }));
  const catalog = { schemaVersion: 1, agents: agents.slice(1), ...signing };
  expect(validateAgentCatalog(catalog).agents).toHaveLength(100);
  expect(() => validateAgentCatalog({ ...catalog, agents })).toThrow(UNSUPPORTED);
  expect(() => validateAgentCatalog({ ...catalog, revision: 'A'.repeat(64) })).toThrow(UNSUPPORTED);
  expect(() => validateAgentCatalog(source)).toThrow(UNSUPPORTED);
  expect(() => validateAgentCatalogSource(catalog)).toThrow(UNSUPPORTED);
  expect(() => validateAgentCatalog({ ...catalog, agents: [preview, preview] })).toThrow(
    'Duplicate agent catalog ID.',
  );
  expect(() => validateAgentCatalog({ ...catalog, expiresAt: 'soon' })).toThrow(
    'Invalid agent catalog lifetime.',
  );
});
