import { expect, test, vi } from 'vitest';

import { STARTUP_CHANNELS } from '#shared/bridge/protocol.ts';
import { setBridgeStage } from '../bridge/testing/bridge-stage.ts';
import type { Frontend } from './frontend.ts';
import type { LocalRuntime } from './local-runtime.ts';
import { answerStartupChannels } from './startup-channels.ts';

test('where no runtime would start again, the page says why, and the person may try once more', async () => {
  const stage = setBridgeStage();
  const restartLocalServer = vi.fn(async () => {});
  answerStartupChannels({
    ...stage,
    runtime: { link: { send: () => false } } as unknown as LocalRuntime,
    frontend: {} as Frontend,
    restart: { failure: 'There is no space left.', restartLocalServer },
  });
  const ask = (channel: string) => stage.shellWindow.request(channel);

  expect(await ask(STARTUP_CHANNELS.status)).toMatchObject({
    state: 'recoverable_error',
    retryable: true,
    message: 'There is no space left.',
  });
  expect(await ask(STARTUP_CHANNELS.retry)).toEqual({ ok: true });
  expect(restartLocalServer).toHaveBeenCalledOnce();
});
