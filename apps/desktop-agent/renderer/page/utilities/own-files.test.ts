import { expect, test } from 'vitest';

import { ownFilesInWords } from './own-files.ts';

const OWN = '/home/ada/My data/profiles/user_26b7c46d/workspace';

test.each([
  [`Review and approve creating ${OWN}/x.txt.`, 'Review and approve creating x.txt in your workspace.'],
  [`Created ${OWN}/my notes/v1.2 plan.md.`, 'Created my notes/v1.2 plan.md in your workspace.'],
  [`The directory is empty: ${OWN}/lists`, 'The directory is empty: lists in your workspace'],
  [
    `Review running make inside ${OWN}. It is safe.`,
    'Review running make inside your workspace. It is safe.',
  ],
  ['Read C:\\Ada\\profiles\\user_2\\workspace\\x.txt.', 'Read x.txt in your workspace.'],
  ['Created /home/ada/project/x.txt.', 'Created /home/ada/project/x.txt.'],
  [
    'See https://a.example/profiles/ada/workspace/x.txt',
    'See https://a.example/profiles/ada/workspace/x.txt',
  ],
])('%s', (text, told) => expect(ownFilesInWords(text)).toBe(told));
