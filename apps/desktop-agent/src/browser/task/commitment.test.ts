import { expect, test } from 'vitest';

import { describeUnnamed } from './commitment.ts';

const MAILS = `- list [ref=e1]:
  - listitem [ref=e2]:
    - generic [ref=e3]: Damara
    - generic [ref=e4]:
      - /unnamed: i.icon.trash
    - generic [ref=e5]:
      - /unnamed: i
  - listitem [ref=e6]: Ben
- generic [ref=e7]:
  - /unnamed: i.icon.trash`;

test.each([
  ['e4', 'the icon “trash” of “Damara”'],
  ['e5', null],
  ['e7', null],
])('the icon %s is told as %s', (reference, expected) => {
  expect(describeUnnamed(MAILS, reference)).toBe(expected);
});
