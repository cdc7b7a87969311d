import { expect, test, vi } from 'vitest';
import { type BrowserRuntime, createBrowserRuntimes } from '../runtime/browser-runtimes.ts';
import { dispatchDesktopRequest } from '../runtime/dispatch.ts';
import type { RuntimeServices } from '../runtime/services.ts';
import { createStatusRoute } from './status-route.ts';

const remoteConfig = {
  remoteDesktopConfigStatus: () => ({ state: 'fresh' }),
  remoteOverrides: () => ({ providerRecipes: [{}, {}] }),
} as unknown as RuntimeServices['remoteConfig'];

test('the status tells of the browser as it is, and starts none', async () => {
  let isConnected = true;
  const launched = {
    context: { pages: () => [{}] },
    browser: { isConnected: () => isConnected },
    profileDir: 'profile',
  } as unknown as BrowserRuntime;
  const launch = vi.fn(async () => launched);
  const browser = createBrowserRuntimes({ launch } as never, '');
  const route = createStatusRoute({ browser, remoteConfig });
  const status = async () => {
    const call = { method: 'GET', url: '/api/status', headers: {} };
    const { body } = await dispatchDesktopRequest(
      async (request, reply) => void (await route(request, reply)),
      call,
    );
    return body;
  };

  const rest = { ok: true, remoteConfig: { state: 'fresh' }, providerRecipeCount: 2 };
  expect(await status()).toEqual({ ...rest, browserConnected: false, profileDir: '' });
  expect(launch).not.toHaveBeenCalled();
  await browser.getRuntime();
  expect(await status()).toEqual({ ...rest, browserConnected: true, profileDir: 'profile' });
  isConnected = false;
  expect(await status()).toMatchObject({ browserConnected: false });
});
