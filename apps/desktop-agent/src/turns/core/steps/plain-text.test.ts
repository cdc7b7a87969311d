import { expect, test } from 'vitest';

import { plainText } from './plain-text.ts';

test.each([
  ['the *n*th of 2*3*4', 'the nth of 2*3*4'],
  ['これは*重要*です', 'これは重要です'],
  [
    '**Bring**\n\n- [a map](https://maps.example/oslo)\n- `tea`',
    'Bring\n\n- a map (https://maps.example/oslo)\n- tea',
  ],
])('others read %j as it was meant', (answer, text) => expect(plainText(answer)).toBe(text));
