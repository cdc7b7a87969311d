import { expect, test, vi } from 'vitest';

import type { Tab } from '../tab.ts';
import { confirmClosing } from './unsent-text.ts';

test('a tab that stays gets the keyboard back, unless a key has put the question off and taken it elsewhere', async () => {
  const focus = vi.fn(async () => {});
  const view = { state: { title: 'Letter', visible: true }, window: {}, focus };
  const ask = (isPutOff: boolean) =>
    confirmClosing([{ view } as unknown as Tab], 'tab', {
      dialogs: { message: async () => ({ button: 1, checked: false, isPutOff }) },
    });
  expect([await ask(true), focus.mock.calls.length]).toEqual([false, 0]);
  expect([await ask(false), focus.mock.calls.length]).toEqual([false, 1]);
});
