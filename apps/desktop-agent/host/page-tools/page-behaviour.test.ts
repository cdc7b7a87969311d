import { setImmediate } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';

import type { Tab } from '../tabs/contract.ts';
import { confirmBrowserPageUnload } from './page-behaviour.ts';

test.each<[{ button: number; isPutOff?: boolean; writesInAsk?: boolean }, boolean, string, number]>([
  [{ button: 1 }, true, 'stay', 1],
  [{ button: 1, writesInAsk: true }, true, 'stay', 0],
  [{ button: 1 }, false, 'stay', 0],
  // By Ctrl+L, which has taken the keyboard along.
  [{ button: 1, isPutOff: true }, true, 'stay', 0],
  [{ button: 0 }, true, 'leave', 0],
])(
  'after %o the page, on screen: %s, is to %s and gets the keyboard %i times',
  async ({ writesInAsk = false, ...given }, visible, answer, times) => {
    const receiveTyping = vi.fn(async () => true);
    const view = {
      state: { title: 'Letter', visible },
      window: { state: { focused: true }, page: { call: async () => writesInAsk } },
      frames: [],
      on: () => () => {},
      receiveTyping,
    };
    const dialogs = { message: async () => ({ ...given, checked: false }) };
    const tab = { view, userVisible: true } as unknown as Tab;
    expect(await confirmBrowserPageUnload(tab, { dialogs, quitting: () => false })).toBe(answer);
    await setImmediate();
    expect(receiveTyping).toHaveBeenCalledTimes(times);
  },
);
