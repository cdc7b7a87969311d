import { expect, test } from 'vitest';

import { createEpoch } from './epoch.ts';

test('only the newest beginning stays current', () => {
  const epoch = createEpoch();
  const first = epoch.begin();
  expect(first()).toBe(true);

  const second = epoch.begin();
  expect([first(), second()]).toEqual([false, true]);
});
