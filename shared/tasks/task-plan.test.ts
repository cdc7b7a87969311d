import { expect, test } from 'vitest';

import { type TaskPlanOptions, validateTaskPlan } from './task-plan.ts';

const options: TaskPlanOptions = {
  actionIds: ['send_email', 'save_note'],
  actionEffects: { send_email: 'state_change', save_note: 'reversible_write' },
};

function step(id: string, changes: Record<string, unknown> = {}) {
  return {
    id,
    capability: 'direct_answer',
    approvalRequired: false,
    verification: 'It is answered.',
    dependsOn: [],
    input: {},
    ...changes,
  };
}

function plan(...steps: unknown[]) {
  return { schemaVersion: 1, goal: 'Find out', steps };
}

const fetch = step('fetch');

function reading(text: string, dependsOn = ['fetch']) {
  return plan(fetch, step('use', { dependsOn, input: { notes: [text] } }));
}

test.each([
  ['twelve steps', plan(...Array.from({ length: 12 }, (_, index) => step(`s${index}`)))],
  ['the longest id', plan(step('a'.repeat(64)))],
  ['a step that waits for a later one', plan(step('use', { dependsOn: ['fetch', 'fetch'] }), fetch)],
  ['a write that can be undone', plan(step('a', { capability: 'save_note' }))],
  ['an approved write', plan(step('a', { capability: 'send_email', approvalRequired: true }))],
  [
    'a described browser step',
    plan(step('a', { capability: 'sandboxed_browser_steps', input: { command: '  ', description: 'Look' } })),
  ],
  [
    "an answer's address",
    plan(fetch, step('b', { dependsOn: ['fetch'], input: { url_or_query: '$steps.fetch.output.url' } })),
  ],
  ['a reference', reading('See $steps.fetch.output.items[0].title.')],
])('accepts %s', (_, value) => {
  expect(validateTaskPlan(value, options)).toEqual({ ok: true });
});

test.each([
  [null, 'Task plan must be an object.'],
  [{ ...plan(fetch), schemaVersion: '1' }, 'Unsupported task plan version.'],
  [{ ...plan(fetch), goal: ' ' }, 'Task plan goal is required.'],
  [plan(), 'Task plan must contain 1-12 steps.'],
  [plan(...Array(13).fill(fetch)), 'Task plan must contain 1-12 steps.'],
  [plan([]), 'Task plan contains an invalid step.'],
  [plan(fetch, fetch), 'Task plan step IDs must be unique and stable.'],
  [plan(step('1a')), 'Task plan step IDs must be unique and stable.'],
  [plan(step('a'.repeat(65))), 'Task plan step IDs must be unique and stable.'],
  [plan(step('a', { capability: 'toString' })), 'Task plan references unavailable capability: toString.'],
  [plan(step('a', { approvalRequired: 1 })), 'Task plan step a must declare approvalRequired.'],
  [
    plan(step('a', { capability: 'send_email' })),
    'Task plan step a selects a write capability for a read-only step. Select a read capability for source extraction or declare approvalRequired for an explicitly requested write.',
  ],
  [plan(step('a', { verification: '' })), 'Task plan step a must declare verification criteria.'],
  [plan(step('a', { dependsOn: ['a'] })), 'Task plan step a has invalid dependencies.'],
  [plan(step('a', { input: '{}' })), 'Task plan step a input must be a JSON object.'],
  [
    plan(step('a', { capability: 'sandboxed_browser_steps', input: { command: '   ' } })),
    'Task plan step a requires input.command or input.description scoped to this step, excluding work owned by other steps.',
  ],
  [plan(step('a', { dependsOn: ['b'] })), 'Task plan step a depends on an unknown step.'],
  [
    plan(fetch, step('b', { dependsOn: ['fetch'], input: { url_or_query: '$steps.fetch.output' } })),
    "Task plan step b needs a scalar URL field, not a complete research output object. Reference the verified URL's field path or copy the resolved HTTPS URL.",
  ],
  [
    plan(step('a', { dependsOn: ['b'] }), step('b', { dependsOn: ['c'] }), step('c', { dependsOn: ['b'] })),
    'Task plan contains a dependency cycle.',
  ],
  [
    reading('$steps.fetch.output', []),
    'Task plan step use: Output reference lacks a declared dependency: fetch.',
  ],
  [
    reading('$completedOutputs.draft'),
    'Task plan step use: Completed output is unavailable in this continuation: draft.',
  ],
  [reading('$steps.fetch.output.items[01]'), 'Task plan step use: Invalid task output index.'],
  [reading('$steps.fetch.output[x]'), 'Task plan step use: Invalid task output index.'],
  [reading('$steps.fetch.output.constructor'), 'Task plan step use: Invalid task output field.'],
  [reading('$steps.fetch'), 'Task plan step use: Invalid task output reference.'],
])('refuses a plan: %#', (value, reason) => {
  expect(validateTaskPlan(value, options)).toEqual({ ok: false, reason });
});
