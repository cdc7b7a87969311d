/*
 * Checks which app a workflow is shown under, on the example policy with its bindings replaced by
 * one action and three skills. Each row pairs the expected app id with a workflow, and the rows
 * follow the order in which the lookup weighs its evidence.
 */
import { expect, test } from 'vitest';

import { examplePolicy } from './example/example-policy.ts';
import { validateWorkflowLibraryPolicy, workflowDisplayIdentity } from './workflow-library-policy.ts';

const policy = validateWorkflowLibraryPolicy({
  ...examplePolicy().workflowLibrary,
  actions: [{ id: 'play_music', appId: 'music' }],
  skills: [
    { id: 'pay', appId: 'stripe' },
    { id: 'refund', appId: 'stripe' },
    { id: 'plan', appId: 'jira' },
  ],
});
const steps = (...skillIds: string[]) => skillIds.map((skillId) => ({ skillId }));

// pay and refund both lead to stripe and unbound to nothing, so one app is left; pay and plan lead
// to two, which gives the fallback.
test.each<[string, object]>([
  ['jira', { appIdentity: 'jira', action: 'play_music' }],
  ['workflow', { appIdentity: 'unheard_of' }],
  ['workflow', { source: 'internal', action: 'play_music' }],
  ['music', { action: 'play_music', steps: steps('pay') }],
  ['music', { execution: { action: 'play_music' } }],
  ['stripe', { steps: steps('pay', 'refund', 'unbound') }],
  ['workflow', { steps: steps('pay', 'plan') }],
  ['workflow', { title: 'Jira sprint' }],
])('shows as %s: %j', (expected, workflow) => {
  expect(workflowDisplayIdentity(workflow, policy)?.id).toBe(expected);
});

test('has no identity to show without a policy', () => {
  expect(workflowDisplayIdentity({ action: 'play_music' }, undefined)).toBeNull();
});
