import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';

import { STARTUP_CHANNELS } from '#shared/bridge/protocol.ts';
import { setBridgeStage } from '../bridge/testing/bridge-stage.ts';
import { createFrontend, type Frontend } from './frontend.ts';
import type { FrontendServer } from './frontend-server.ts';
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

test('a page hears that the runtime is ready when the host is ready for the page, too', async () => {
  const server = createServer((_, response) => response.end('{"ok":true,"state":"ready"}'));
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  const appUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const frontend = createFrontend({} as FrontendServer);
  const stage = setBridgeStage();
  answerStartupChannels({
    ...stage,
    runtime: { appUrl } as LocalRuntime,
    frontend,
    restart: { failure: undefined, restartLocalServer: async () => {} },
  });
  const ask = (channel: string) => stage.shellWindow.request(channel);

  expect(await ask(STARTUP_CHANNELS.status)).toMatchObject({ ok: false, state: 'starting' });
  const opening = ask(STARTUP_CHANNELS.opening);
  frontend.letPagesOpen();
  await opening;
  expect(await ask(STARTUP_CHANNELS.status)).toMatchObject({ ok: true, state: 'ready' });
});
