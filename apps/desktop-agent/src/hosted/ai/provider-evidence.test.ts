import { expect, test } from 'vitest';

import { openTestPolicy } from '../policy/open-test-policy.ts';
import { providerConversationTask, providerEvidenceContext } from './provider-evidence.ts';

test('a pending task goes to the planner without what its tools gave', () => {
  const providerSequence = { toolCallCount: 3, transcript: [{ result: 'secret' }], goal: 'x' };
  const counts = { toolCallCount: 3, retainedResultCount: 1 };
  const task = { action: 'a', providerSequence, pendingStep: { id: 1, task: { providerSequence } } };
  expect(providerConversationTask(task)).toEqual({
    action: 'a',
    providerSequence: counts,
    pendingStep: { id: 1, task: { providerSequence: counts } },
  });
  expect(providerConversationTask(null)).toBeNull();
});

test('evidence needs a policy that says how much of it may go', () => {
  const transcript = [{ tool: 'read', result: 'short' }];
  expect(providerEvidenceContext(openTestPolicy(), transcript)).toMatchObject([{ result: 'short' }]);
  const policy = openTestPolicy();
  policy.applyDesktopProductPolicy(null);
  expect(() => providerEvidenceContext(policy, transcript)).toThrow(
    'Refresh provider evidence policy before continuing.',
  );
});
