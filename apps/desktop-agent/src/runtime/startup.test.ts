import { expect, test, vi } from 'vitest';

import { createRuntimeStartupLifecycle } from './startup.ts';

test('runs one attempt at a time and none once it is ready', async () => {
  const bootstrap = vi.fn(async () => {});
  const startup = createRuntimeStartupLifecycle({ bootstrap });
  expect(startup.snapshot()).toMatchObject({
    state: 'starting',
    stage: 'server_listen',
    code: 'RUNTIME_STARTING',
  });
  const [one, other] = await Promise.all([startup.start(), startup.start(), startup.retry()]);
  expect(one).toBe(other);
  expect(await startup.retry()).toBe(one);
  expect(await startup.start()).toBe(one);
  expect(bootstrap).toHaveBeenCalledOnce();
});

test('leaves a permanent error alone', async () => {
  const bootstrap = vi.fn(async () => {
    throw Object.assign(new Error('Too old.'), { retryable: false, stage: 'local_profile', code: 7 });
  });
  const startup = createRuntimeStartupLifecycle({ bootstrap });
  const failed = await startup.start();
  expect(failed).toEqual({
    ok: false,
    state: 'permanent_error',
    stage: 'local_profile',
    retryable: false,
    code: '7',
    message: 'Too old.',
  });
  expect(await startup.retry()).toBe(failed);
  expect(bootstrap).toHaveBeenCalledOnce();
});

test('says something even when nothing was thrown', async () => {
  const startup = createRuntimeStartupLifecycle({ bootstrap: () => Promise.reject() });
  expect((await startup.start()).message).toBe('The local runtime could not start.');
});
