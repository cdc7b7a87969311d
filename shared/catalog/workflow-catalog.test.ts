/*
 * Runs variations of the example workflows through the catalog checks. Each case changes a
 * workflow that is valid as it stands, so a refusal can be put down to that change. The expected
 * messages tell apart the stages: the form of the catalog, the rules of an entry, the inputs, and
 * the lifetime of a signed catalog.
 */
import { expect, test } from 'vitest';

import { exampleCatalogs } from './example/example-catalogs.ts';
import { validateWorkflowCatalog, validateWorkflowCatalogSource } from './workflow-catalog.ts';

const [workflow, withInputs] = exampleCatalogs.workflows.workflows;
const [step] = workflow!.steps;
const catalogOf = (...workflows: unknown[]) => ({ schemaVersion: 1, workflows });

const UNSUPPORTED = 'Unsupported workflow catalog definition.';
const INVALID_ENTRY = 'Invalid workflow catalog entry.';
const NO_ADDRESS = 'Workflow browser context input must reference a URL field.';

/**
 * A complete inputCollection, so that a case can add or spoil a single member.
 */
const question = {
  mode: 'natural_language',
  field: 'request',
  detail: '',
  label: '',
  placeholder: '',
  confirmLabel: '',
};

// A workflow without steps passes here only because launchMode is 'agent'; the same empty list
// without it is refused below.
test.each([
  withInputs,
  { ...workflow, steps: [], launchMode: 'agent' },
  { ...workflow, steps: [{ ...step, when: { source: '$inputs.parts', includes: 'progress' } }] },
  { ...workflow, action: 'get_jira_sprint_progress', agentId: 'orvanta.sprints' },
  { ...workflow, inputCollection: { ...question, prepare: 'calendar_invite' } },
  { ...workflow, confirmation: { tone: 'danger', final: true, timing: 'before_step' } },
])('accepts workflow %#', (changed) => {
  expect(validateWorkflowCatalogSource(catalogOf(changed)).workflows).toEqual([changed]);
});

// The changes are spread over the workflow last, so they win. The bare { type: 'object' }
// satisfies the catalog's form, which looks no deeper, and fails later in
// validateWorkflowInputDisplay, hence its different message.
test.each<[changes: object, message: string]>([
  [{ surprise: 1 }, UNSUPPORTED],
  [{ steps: [{ ...step, when: { source: 'x' } }] }, UNSUPPORTED],
  [{ confirmation: { timing: 'after_step' } }, UNSUPPORTED],
  [{ inputCollection: { ...question, field: 'Request' } }, UNSUPPORTED],
  [{ appIdentity: 'slack' }, UNSUPPORTED],
  [{ action: '1st' }, UNSUPPORTED],
  [{ priority: 1_001 }, UNSUPPORTED],
  [{ steps: [] }, INVALID_ENTRY],
  [{ steps: [step, step] }, INVALID_ENTRY],
  [{ browserContextInput: 'page' }, NO_ADDRESS],
  [{ inputs: withInputs!.inputs, browserContextInput: 'brandVoice' }, NO_ADDRESS],
  [{ inputs: { type: 'object' } }, 'Unsupported workflow input display schema.'],
])('refuses a workflow with %j', (changes, message) => {
  expect(() => validateWorkflowCatalogSource(catalogOf({ ...workflow, ...changes }))).toThrow(message);
});

test('holds the catalog to its size, its ids and its times', () => {
  // One more than the 300 allowed, with ids of their own so that repetition can't be the reason
  // for the refusal; slice(1) leaves exactly 300.
  const many = Array.from({ length: 301 }, (_, index) => ({ ...workflow, id: `w${index}` }));
  expect(validateWorkflowCatalogSource(catalogOf(...many.slice(1))).workflows).toHaveLength(300);
  expect(() => validateWorkflowCatalogSource(catalogOf(...many))).toThrow(UNSUPPORTED);
  expect(() => validateWorkflowCatalogSource(catalogOf(workflow, workflow))).toThrow(INVALID_ENTRY);

  const signing = { revision: '0'.repeat(64), issuedAt: '', expiresAt: '2026-01-02' };
  expect(() => validateWorkflowCatalog({ ...catalogOf(workflow), ...signing })).toThrow(
    'Invalid workflow catalog lifetime.',
  );
});
