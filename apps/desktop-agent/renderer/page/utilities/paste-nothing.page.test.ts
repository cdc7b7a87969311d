import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { pasteNothing } from './paste-nothing.ts';

test('only the paste that comes with the middle button is kept from the field', async () => {
  const heard: string[] = [];
  document.body.addEventListener('paste', ({ type }) => heard.push(type));
  const paste = () => document.body.dispatchEvent(new Event('paste', { bubbles: true, cancelable: true }));
  pasteNothing();
  document.body.dispatchEvent(new MouseEvent('mouseup', { button: 1, bubbles: true }));
  expect([paste(), heard.length]).toEqual([false, 0]);
  await pause(0);
  expect([paste(), heard.length]).toEqual([true, 1]);
});
