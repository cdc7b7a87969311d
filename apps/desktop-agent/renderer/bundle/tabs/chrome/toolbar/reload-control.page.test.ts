import { expect, it, onTestFinished, vi } from 'vitest';
import { createReloadPressGesture } from './reload-control.tsx';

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
