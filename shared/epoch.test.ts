import { expect, test } from 'vitest';

import { createEpoch } from './epoch.ts';

test('only the newest beginning stays current', () => {
  const epoch = createEpoch();
  const first = epoch.begin();
  expect(first()).toBe(true);

  const second = epoch.begin();
  expect([first(), second()]).toEqual([false, true]);
});

test('who only watches ends nothing and sees the end of what was there', () => {
  const epoch = createEpoch();
  const first = epoch.begin();
  const watched = epoch.watch();
  expect([first(), watched()]).toEqual([true, true]);

  epoch.begin();
  expect([first(), watched()]).toEqual([false, false]);
});
