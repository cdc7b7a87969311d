import { expect, test } from 'vitest';

import { foundTextsFor } from './found-texts.ts';
import { plainText } from './plain-text.ts';

test.each([
  ['the *n*th of 2*3*4', 'the nth of 2*3*4'],
  ['これは*重要*です', 'これは重要です'],
  [
    '**Bring**\n\n- [a map](https://maps.example/oslo)\n- `tea`',
    'Bring\n\n- a map (https://maps.example/oslo)\n- tea',
  ],
])('others read %j as it was meant', (answer, text) => expect(plainText(answer)).toBe(text));

test.each([
  [
    'create_workspace_file',
    { path: 'curry.txt' },
    '**Curry**\n\n1. Fry *gently*.',
    'Curry\n\n1. Fry gently.',
  ],
  ['create_workspace_file', { path: 'curry.md' }, '**Curry**', '**Curry**'],
  [
    'create_workspace_file',
    { path: 'requirements.txt' },
    '# For tests\npytest  # *any*',
    '# For tests\npytest  # *any*',
  ],
  ['sandboxed_browser_steps', {}, '- **Water** it.', '- Water it.'],
  ['sandboxed_browser_steps', { service: 'Notes' }, '- **Water** it.', '- **Water** it.'],
] as const)('%s %j gets an answer in the form that is read there', async (action, input, message, text) => {
  expect(await foundTextsFor(action, input, { recipe: { message } })).toEqual({
    recipe: { message: text },
  });
});
