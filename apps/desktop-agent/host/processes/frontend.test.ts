import { expect, test, vi } from 'vitest';

import type { LoadResult, ShellWindow } from '#shell/types/index.ts';
import { createFrontend } from './frontend.ts';

const url = 'http://127.0.0.1:4000/';

function open() {
  const loads: { readonly url: string; readonly end: (result: LoadResult) => void }[] = [];
  const load = (url: string) => new Promise<LoadResult>((end) => loads.push({ url, end }));
  const window = { page: { load, on: () => () => {} } } as unknown as ShellWindow;
  const frontend = createFrontend({
    bundledFrontendUrl: url,
    absence: undefined,
    startBundledFrontendServer: async () => url,
    stopFrontendServer: async () => {},
    onMove: () => {},
  });
  return { frontend, window, loads };
}

const aborted: LoadResult = { ok: false, code: -3, description: 'ERR_ABORTED', url };

test('a load that another one overtakes is no failure of its own', async () => {
  const { frontend, window, loads } = open();
  const first = frontend.loadFrontend(window);
  const second = frontend.loadFrontend(window, { passive: true, tabOnly: true });
  await vi.waitFor(() => expect(loads).toHaveLength(2));
  expect(loads[1]?.url).toBe(`${url}?runtime-passive=1`);
  loads[0]?.end(aborted);
  loads[1]?.end({ ok: true, download: false });
  await Promise.all([first, second]);

  const last = frontend.loadFrontend(window);
  await vi.waitFor(() => expect(loads).toHaveLength(3));
  loads[2]?.end(aborted);
  await expect(last).rejects.toThrow("ERR_ABORTED (-3) loading 'http://127.0.0.1:4000/'");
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
