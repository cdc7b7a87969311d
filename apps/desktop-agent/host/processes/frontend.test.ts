import { expect, test, vi } from 'vitest';

import type { LoadResult, ShellWindow } from '#shell/types/index.ts';
import { createFrontend } from './frontend.ts';

const url = 'http://127.0.0.1:4000/';

function open() {
  const loads: { readonly url: string; readonly end: (result: LoadResult) => void }[] = [];
  const load = (url: string) => new Promise<LoadResult>((end) => loads.push({ url, end }));
  const state = { closed: false };
  const window = { state, page: { state: {}, load, on: () => () => {} } } as unknown as ShellWindow;
  const frontend = createFrontend({
    bundledFrontendUrl: url,
    absence: undefined,
    startBundledFrontendServer: async () => url,
    stopFrontendServer: async () => {},
    onReturn: () => {},
  });
  return { frontend, window, state, loads };
}

const aborted: LoadResult = { ok: false, code: -3, description: 'ERR_ABORTED', url };

test('a load that another one overtakes is no failure of its own', async () => {
  const { frontend, window, loads } = open();
  const first = frontend.loadFrontend(window);
  await vi.waitFor(() => expect(loads).toHaveLength(1));
  const second = frontend.loadFrontend(window, { passive: true, tabOnly: true });
  await vi.waitFor(() => expect(loads).toHaveLength(2));
  expect(loads[1]?.url).toBe(`${url}?runtime-passive=1`);
  loads[0]?.end(aborted);
  loads[1]?.end({ ok: true, download: false });
  await Promise.all([first, second]);
});

test('a load is tried again, and fails when that goes on or the window has closed', async () => {
  const { frontend, window, state, loads } = open();
  const failNext = async () => {
    const load = await vi.waitFor(() => loads.shift() ?? expect.unreachable());
    load.end(aborted);
  };
  const failure = "ERR_ABORTED (-3) loading 'http://127.0.0.1:4000/'";
  const good = frontend.loadFrontend(window);
  await failNext();
  (await vi.waitFor(() => loads.shift() ?? expect.unreachable())).end({ ok: true, download: false });
  await good;

  const bad = expect(frontend.loadFrontend(window)).rejects.toThrow(failure);
  for (let tries = 0; tries < 3; tries++) await failNext();
  await bad;

  state.closed = true;
  const late = expect(frontend.loadFrontend(window)).rejects.toThrow(failure);
  await failNext();
  await late;
  expect(loads).toEqual([]);
});

test('links wait for the page that was loaded last', async () => {
  const { frontend, window, loads } = open();
  frontend.markNavigationReady(window);
  expect(frontend.isNavigationReady(window)).toBe(true);
  const load = frontend.loadFrontend(window);
  await vi.waitFor(() => expect(loads).toHaveLength(1));
  expect(frontend.isNavigationReady(window)).toBe(false);
  loads[0]?.end({ ok: true, download: false });
  await load;
});
