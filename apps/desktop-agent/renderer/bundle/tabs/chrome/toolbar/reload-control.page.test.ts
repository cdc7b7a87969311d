import { expect, it, onTestFinished, vi } from 'vitest';
import { createReloadControl, createReloadPressGesture } from './reload-control.tsx';

it.each([
  ['a click', 499, true, { asked: 0, reloads: 1 }],
  ['a long press that opens the menu', 500, true, { asked: 1, reloads: 0 }],
  ['a long press whose menu is refused', 500, false, { asked: 1, reloads: 1 }],
])('%s', async (_what, heldMs, opens, expected) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const [openMenu, reload] = [vi.fn(async () => opens), vi.fn()];
  const gesture = createReloadPressGesture(openMenu, reload);
  gesture.press();
  vi.advanceTimersByTime(heldMs);
  gesture.release();
  await gesture.click();
  vi.runAllTimers();
  expect({ asked: openMenu.mock.calls.length, reloads: reload.mock.calls.length }).toEqual(expected);
});

it('the button stops a page that is loading, but not by the second click of two', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  document.body.innerHTML = '<div id="browser-reload-control-root"></div>';
  const control = createReloadControl();
  const done: string[] = [];
  const note = (what: string) => () => done.push(what);
  control.configure({
    reload: note('reload'),
    stop: note('stop'),
    mayOpenMenu: async () => false,
    reloadWithMode() {},
  });
  const click = () => document.getElementById('browser-reload')?.click();
  click();
  control.setLoading(true);
  vi.advanceTimersByTime(400);
  click();
  vi.advanceTimersByTime(400);
  click();
  expect(done).toEqual(['reload', 'reload', 'stop']);
});
