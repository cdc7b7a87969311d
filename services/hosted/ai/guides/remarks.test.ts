import { expect, test } from 'vitest';

import { INTERRUPTED, unfinishedAnswer } from '#shared/turns/interrupted.ts';
import { withoutRemarks } from './remarks.ts';

test('whoever saves an answer that was interrupted gets the text alone', () => {
  expect(withoutRemarks(unfinishedAnswer('Pack:\n\n- Tent\n- Hat\n', INTERRUPTED))).toBe(
    'Pack:\n\n- Tent\n- Hat',
  );
});
