import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { ReportedKey } from '../pages/keys.in-page.ts';
import type { ShellWindow } from '../types/index.ts';
import { isWriting, noteClick, noteKey, whenNobodyWrites } from './writing.ts';

const press = (window: ShellWindow, key: string, how: Partial<ReportedKey> = {}) =>
  noteKey(window, { type: 'keyDown', key, ...how } as ReportedKey);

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

test('a question interrupts a text that was begun in its field until something else than writing is done there', async () => {
  const cases: [string, boolean, (window: ShellWindow) => unknown][] = [
    ['a pause', true, () => {}],
    ['a correction', true, (window) => press(window, 'Backspace')],
    ["automation's Enter elsewhere", true, (window) => press(window, 'Enter', { isOfLoan: true })],
    ['Enter', false, (window) => press(window, 'Enter')],
    ['a click', false, noteClick],
    ['a question before it', false, (window) => whenNobodyWrites(window)],
  ];
  const interrupts = cases.map(async ([what, , goOn]) => {
    const window = { state: {} } as ShellWindow;
    press(window, 'a', { isInText: true });
    await goOn(window);
    return [what, await whenNobodyWrites(window)];
  });
  expect(await Promise.all(interrupts)).toEqual(cases.map(([what, expected]) => [what, expected]));
});
