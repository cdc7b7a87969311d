import { expect, onTestFinished, test, vi } from 'vitest';

import type { ShellWindow, WindowOptions } from '#shell/types/index.ts';
import { createOnboardingWindowPresentation } from './onboarding-window.ts';
import { fakeScreens, fakeWindow } from './testing/fake-window.ts';
import { createTestWindows } from './testing/test-windows.ts';

const ASSUMED = { x: 0, y: 0, width: 1440, height: 900 };

/** The real display is only known once a window is there. */
function open(display = ASSUMED) {
  const screens = fakeScreens(ASSUMED);
  const onboarding = createOnboardingWindowPresentation(screens);
  const openWindow = vi.fn(async ({ bounds }: WindowOptions) => {
    screens.plug(display);
    return fakeWindow({ ...ASSUMED, ...bounds });
  });
  return {
    openWindow,
    onboarding,
    ...createTestWindows({ windows: { open: openWindow }, screens, onboarding }),
  };
}

test('the first window, opened for a display of a common size, is fitted into the real one', async () => {
  const window = await open({ x: 0, y: 0, width: 1024, height: 700 }).windows.createWindow();
  await expect.poll(() => window.state.bounds).toEqual({ x: 16, y: 16, width: 992, height: 668 });
  expect(window.minSize).toEqual({ width: 992, height: 668 });
});

test.each([false, true])(
  'the first window comes back as it was left, maximized: %s, and not as another that the engine remembers',
  async (maximized) => {
    const bounds = { x: 100, y: 60, width: 1100, height: 740 };
    const opened = fakeWindow(ASSUMED);
    if (!maximized) await opened.maximize();
    const { windows } = createTestWindows({
      windows: { open: async () => opened },
      screens: fakeScreens(ASSUMED),
      firstPlace: { read: () => ({ bounds, maximized }), follow() {} },
    });
    await windows.createWindow();
    await expect.poll(() => opened.state).toMatchObject({ bounds, maximized });
  },
);

test('a window that opens as the first-run card gets the full size afterwards', async () => {
  const { windows, listeners, onboarding } = open();
  listeners.listen({ showsOnboarding: () => true });
  const window = await windows.createWindow();
  expect(window.state.bounds).toMatchObject({ width: 1120, height: 752 });
  await onboarding.setEnabled(window, false);
  expect(window.state.bounds).toEqual({ x: 16, y: 16, width: 1408, height: 868 });
});

test('callers that find no window share one new one', async () => {
  const { windows, openWindow } = open();
  const [one, other] = await Promise.all([windows.ensureOrvanWindow(), windows.ensureOrvanWindow()]);
  expect(one).toBe(other);
  expect(openWindow).toHaveBeenCalledOnce();
});

test('the last window counts as closing until the person is asked about it, or keeps it', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const guards: Parameters<ShellWindow['guardClose']>[0][] = [];
  const opened = Object.assign(fakeWindow(ASSUMED), {
    guardClose: (guard: (typeof guards)[0]) => guards.push(guard),
  });
  let answer = Promise.withResolvers<boolean>();
  const { windows } = createTestWindows({
    windows: { open: async () => opened as unknown as ShellWindow },
    screens: fakeScreens(ASSUMED),
    mayClose: () => answer.promise,
  });
  await windows.createWindow();
  expect(windows.areClosing()).toBe(false);

  const kept = guards[0]?.();
  expect(windows.areClosing()).toBe(true);
  answer.resolve(false);
  expect(await kept).toBe('stay');
  expect(windows.areClosing()).toBe(false);

  answer = Promise.withResolvers();
  void guards[0]?.();
  vi.setSystemTime(Date.now() + 5000);
  expect(windows.areClosing()).toBe(false);
});
