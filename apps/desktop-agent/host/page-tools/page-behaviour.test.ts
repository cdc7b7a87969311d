import { expect, test, vi } from 'vitest';

import type { Tab } from '../tabs/contract.ts';
import { confirmBrowserPageUnload } from './page-behaviour.ts';

test.each([
  [1, true, 'stay', 1],
  [1, false, 'stay', 0],
  [0, true, 'leave', 0],
])(
  'after button %i the page, on screen: %s, is to %s and gets the keyboard %i times',
  async (button, visible, answer, times) => {
    const focus = vi.fn(async () => {});
    const view = {
      state: { title: 'Letter', visible },
      window: { state: { focused: true } },
      on: () => () => {},
      focus,
    };
    const dialogs = { message: async () => ({ button, checked: false }) };
    const tab = { view, userVisible: true } as unknown as Tab;
    expect(await confirmBrowserPageUnload(tab, { dialogs, quitting: () => false })).toBe(answer);
    expect(focus).toHaveBeenCalledTimes(times);
  },
);
