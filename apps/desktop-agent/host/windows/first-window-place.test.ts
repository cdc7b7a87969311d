import { expect, test, vi } from 'vitest';

import type { UiPreferenceKey } from '#shared/app/ui-preferences.ts';
import type { WindowOptions } from '#shell/types/index.ts';
import { createFirstWindowPlace } from './first-window-place.ts';
import { fakeScreens, fakeWindow } from './testing/fake-window.ts';
import { createTestWindows } from './testing/test-windows.ts';
import { createWorkspaceWindows } from './workspace-windows.ts';

const DISPLAY = { x: 0, y: 0, width: 1920, height: 1080 };

test('the first window comes back where it was, as far as the display still reaches', async () => {
  vi.useFakeTimers();
  const stored = new Map<UiPreferenceKey, string>();
  const preferences = {
    getUiPreference: (key: UiPreferenceKey) => stored.get(key) ?? null,
    writeUiPreference: (key: UiPreferenceKey, value: unknown) => Boolean(stored.set(key, String(value))),
  };
  async function start(display = DISPLAY) {
    const workspace = createWorkspaceWindows();
    const { registry } = workspace;
    const { windows } = createTestWindows({
      workspace,
      screens: fakeScreens(display),
      windows: { open: async ({ bounds }: WindowOptions) => fakeWindow({ ...display, ...bounds }) },
      firstPlace: createFirstWindowPlace({ registry, preferences, showsOnboarding: () => false }),
    });
    return windows.createWindow();
  }

  const window = await start();
  const moved = { x: 700, y: 20, width: 1200, height: 800 };
  await window.setBounds(moved);
  await window.maximize();
  await vi.runAllTimersAsync();
  const again = await start();
  await vi.runAllTimersAsync();
  // The engine may have it so from the beginning.
  Object.defineProperty(again, 'normalBounds', { value: { x: 0, y: 0, width: 0, height: 0 } });
  expect(again.state).toMatchObject({ bounds: moved, maximized: true });
  await again.restore();
  await vi.runAllTimersAsync();

  const onSmaller = await start({ ...DISPLAY, width: 1600 });
  await vi.runAllTimersAsync();
  expect(onSmaller.state).toMatchObject({ bounds: { ...moved, x: 400 }, maximized: false });
  vi.useRealTimers();
});
