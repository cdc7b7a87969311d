/*
 * Checks how prompts are named and joined before they are sent for, and that credit capabilities
 * are tidied before they are looked up.
 */
import { expect, test } from 'vitest';

import { normalizedCreditCapability } from './billing-capabilities.ts';
import { getPrompt, getPromptLines, joinPrompts } from './prompt-request.ts';

test('a prompt is asked for by its name and what it needs to know', () => {
  // Of these values just undefined becomes null; 0, false and the empty text are kept, though they
  // are falsy too.
  const greeting = getPrompt('greeting', { name: undefined, count: 0, formal: false, title: '' });
  expect(greeting).toEqual({
    template: 'greeting',
    variables: { name: null, count: 0, formal: false, title: '' },
    separator: ' ',
  });
  const lines = getPromptLines('rules');
  expect(joinPrompts([greeting, '', null, lines, 'Now.'], '\n')).toEqual({
    parts: [greeting, lines, 'Now.'],
    separator: '\n',
  });
});

test('credits are used under known names only', () => {
  expect(normalizedCreditCapability(' Paid_Workflow ')).toBe('paid_workflow');
  expect(() => normalizedCreditCapability('everything')).toThrow('Unknown credit capability.');
});
