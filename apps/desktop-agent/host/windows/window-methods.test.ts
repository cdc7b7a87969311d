import { expect, onTestFinished, test, vi } from 'vitest';

import { createEmitter } from '#shell/engine/emitter.ts';
import type { PageView, ViewEvents } from '#shell/types/index.ts';
import { ensureMacOSDockVisibility } from './dock.ts';
import { createLazyWindowLoader } from './lazy-window.ts';
import { fakeWindow } from './testing/fake-window.ts';
import { minimizeMainWindow, publishWindowState, toggleMainWindowExpansion } from './window-methods.ts';

test.each([
  ['darwin', 'fullScreen', { ok: false, reason: 'full_screen' }],
  ['win32', 'maximized', { ok: true }],
  ['linux', 'maximized', { ok: true }],
] as const)('on %s the maximize control toggles %s', async (platform, state, minimized) => {
  const [window, other] = [fakeWindow(), fakeWindow()];
  for (const expanded of [true, false]) {
    expect(await toggleMainWindowExpansion(window, platform)).toEqual({ ok: true, [state]: expanded });
    expect(window.state[state]).toBe(expanded);
  }
  await other.setFullScreen(true);
  expect(await minimizeMainWindow(other, platform)).toEqual(minimized);
  expect(other.state.minimized).toBe(minimized.ok);
});

test('the Dock icon gets a second try, on macOS only', async () => {
  const dock = { visible: false, show: vi.fn(async () => {}) };
  expect(await ensureMacOSDockVisibility(dock, 'linux')).toEqual({ supported: false, visible: false });
  expect(await ensureMacOSDockVisibility(dock, 'darwin')).toEqual({ supported: true, visible: false });
  expect(dock.show).toHaveBeenCalledTimes(2);
});

test('a lazy window is made once for all callers, and anew after a load that failed', async () => {
  const [failing, closing, loading] = [fakeWindow(), fakeWindow(), fakeWindow()];
  const windows = [failing, closing, loading];
  const { ensure } = createLazyWindowLoader({
    createWindow: async () => windows.shift()!,
    async loadWindow(window) {
      if (window === closing) await window.close();
      if (window !== loading) throw new Error('No page.');
    },
  });
  await expect(ensure()).rejects.toThrow('No page.');
  expect(failing.state.closed).toBe(true);
  await expect(ensure()).rejects.toThrow('The window closed before it was ready.');
  for (const window of [...(await Promise.all([ensure(), ensure()])), await ensure()])
    expect(window).toBe(loading);
});

test('the page is told that the keyboard has left it when a tab has it, not while an agent types elsewhere or a question is open', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const events = createEmitter<Pick<ViewEvents, 'focus' | 'blur'>>();
  const state = { focused: true };
  const tab = { state: { focused: false } } as { state: { focused: boolean } } & PageView;
  const page = { on: events.on, state } as unknown as PageView;
  const window = Object.assign(fakeWindow(), { page, views: [page, tab] });
  Object.assign(window.state, { focused: true });
  const told: boolean[] = [];
  publishWindowState(window, {
    pushToPage: (...sent: readonly unknown[]) =>
      void told.push((sent[2] as { shellFocused: boolean }).shellFocused),
  });
  const move = (focused: boolean, forMs: number) => {
    state.focused = focused;
    events.emit(focused ? 'focus' : 'blur', undefined);
    vi.advanceTimersByTime(forMs);
  };
  for (let key = 0; key < 20; key++) {
    move(false, 100);
    move(true, 10);
  }
  expect(told).not.toContain(false);
  move(false, 1000);
  expect(told).not.toContain(false);
  Object.assign(tab.state, { focused: true });
  vi.advanceTimersByTime(1000);
  expect(told.at(-1)).toBe(false);
});
