/*
 * Checks both orders in which the window and the runtime can become ready, with stubs for the
 * operations. `isSlow` decides which of the two waits for the other, and `loads` records the page
 * loads that follow.
 */
import { expect, test } from 'vitest';

import type { ShellWindow } from '#shell/types/index.ts';
import { prepareDesktopRuntime } from './prepare-desktop-runtime.ts';

test.each([
  ['shows the inert page while the runtime still starts', true, ['passive']],
  ['loads nothing for a runtime that is ready first', false, []],
])('the first window %s', async (_, isSlow, expected) => {
  const loads: string[] = [];
  const shown = Promise.withResolvers<void>();
  const prepared = await prepareDesktopRuntime({
    async createWindow() {
      // One turn is enough for the runtime's promise chain to settle before the window exists.
      if (!isSlow) await new Promise(setImmediate);
      return {} as ShellWindow;
    },
    async startRuntime() {
      // The slow runtime waits for the passive load, so leaving that load out would hang the test.
      if (isSlow) await shown.promise;
      return 'http://runtime';
    },
    startFrontend: async () => 'http://frontend',
    async loadFrontend(_window, { passive }) {
      loads.push(passive ? 'passive' : 'active');
      shown.resolve();
    },
    waitUntilReady: async () => {},
  });
  expect(loads).toEqual(expected);
  expect(prepared).toMatchObject({ runtimeUrl: 'http://runtime', frontendUrl: 'http://frontend' });
});
