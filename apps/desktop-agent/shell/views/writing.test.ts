import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { KeyPress, ShellWindow } from '../types/index.ts';
import { isWriting, noteClick, noteKey, whenNobodyWrites } from './writing.ts';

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

test('somebody is in the middle of a text from its second letter to the next other key', () => {
  const window = { state: {} } as ShellWindow;
  const seen = ['c', 'd', 'Enter', 'c'].map((key) => {
    press(window, key);
    return isWriting(window);
  });
  expect(seen).toEqual([false, true, false, false]);
});
