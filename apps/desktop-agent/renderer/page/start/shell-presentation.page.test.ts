import { expect, test } from 'vitest';

import { createShellPresentation } from './shell-presentation.ts';

test('a window that paints nothing, as others cover it, is ready all the same', async () => {
  const { documentElement } = document;
  const covered = {
    document: { readyState: 'complete', fonts: { ready: Promise.resolve() }, documentElement },
    requestAnimationFrame: () => 0,
  } as unknown as Window;
  const { ready, finish } = createShellPresentation(covered);
  await finish();
  expect(await ready).toBe(true);
});
