import { expect, test } from 'vitest';

import type { AIOperation } from '#shared/ai/operations.ts';
import { examplePolicy } from '#shared/policy/example/example-policy.ts';
import { openTestPolicy } from '../../policy/open-test-policy.ts';
import { compactFacts } from './compact-facts.ts';

const { aiContext } = examplePolicy();
const policy = openTestPolicy({
  aiContext: {
    ...aiContext,
    planner: { ...aiContext.planner, toolsPerConnection: 1 },
    provider: { messages: 1, textChars: 22 },
    imageDocument: { textChars: 3 },
    workspace: { messages: 1, textChars: 3 },
    browserEvidence: { ...aiContext.browserEvidence, elements: 1 },
  },
  resumeProcessing: { uploadBytes: 10, textChars: 5, strengths: 1 },
  chatAttachments: { count: 1, totalBytes: 10, textChars: 5 },
});

test.each<[AIOperation, unknown, unknown]>([
  [
    'selectProviderToolWithAI',
    {
      request: 'A request of many words, which stays whole',
      tools: [{ name: 'a' }, { name: 'b' }],
      context: {
        conversationMessages: [
          { role: 'user', text: 'old' },
          { role: 'user', text: 'new words, and many of them', id: 1 },
        ],
      },
    },
    {
      request: 'A request of many words, which stays whole',
      tools: [{ name: 'a' }],
      context: { conversationMessages: [{ role: 'user', text: 'new [… cut off here]' }] },
    },
  ],
  [
    'generateImageWithAI',
    { document: { title: 'x', text: 'words' } },
    { document: { title: 'x', text: 'wor' } },
  ],
  [
    'planWorkspaceToolStepWithAI',
    { transcript: [{ tool: 'a' }, { tool: 'b', result: { text: 'words' } }] },
    { transcript: [{ tool: 'b', result: { text: 'wor' } }] },
  ],
  [
    'computerTurn',
    { input: { goal: 'x', context: { interactiveElements: [{ index: 1 }, { index: 2 }] } } },
    { input: { goal: 'x', context: { truncated: true, interactiveElements: [{ index: 1 }] } } },
  ],
  [
    'researchJobListingsWithAI',
    { candidateProfile: { strengths: ['a', 'b'] } },
    { candidateProfile: { strengths: ['a'] } },
  ],
  ['interpretDictationCommand', 'send it', 'send it'],
  ['authorWorkflowWithAI', undefined, {}],
])('%s sends no more than the policy allows', (operation, facts, expected) => {
  const before = structuredClone(facts);
  const compact = compactFacts(operation, facts, policy);
  if (typeof expected === 'string') expect(compact).toBe(expected);
  else expect(compact).toMatchObject(expected as object);
  expect(facts).toEqual(before);
});

test.each([
  [{ resumeText: 'too long' }, 'Resume text exceeds the current limit.'],
  [{ attachments: [{ text: 'a' }, { text: 'b' }] }, 'The attachment count exceeds the current limit.'],
])('refuses what cannot be cut: %j', (facts, message) => {
  expect(() => compactFacts('answerWithOpenAI', facts, policy)).toThrow(message);
});
