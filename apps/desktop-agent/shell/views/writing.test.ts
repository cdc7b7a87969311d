import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { KeyPress, ShellWindow } from '../types/index.ts';
import { noteClick, noteKey, whenNobodyWrites } from './writing.ts';

const press = (window: ShellWindow, key: string) =>
  noteKey(window, { type: 'keyDown', key } as unknown as KeyPress);

test.each<[string, (window: ShellWindow) => void]>([
  ['a click into another field', noteClick],
  ['Enter', (window) => press(window, 'Enter')],
])('%s lets out no question that waits for a pause, but one that it leads to', async (_, goOn) => {
  const window = { state: {} } as ShellWindow;
  press(window, 'a');
  const waiting = whenNobodyWrites(window);
  const wentOnAt = performance.now();
  goOn(window);
  const asked = whenNobodyWrites(window).then(() => 'at once');
  expect(await Promise.race([asked, sleep(0, 'later')])).toBe('at once');
  await waiting;
  expect(performance.now() - wentOnAt).toBeGreaterThan(500);
});
