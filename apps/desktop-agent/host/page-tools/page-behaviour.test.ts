import { expect, test, vi } from 'vitest';

import type { MessageBoxOptions } from '#shell/types/index.ts';
import type { Tab } from '../tabs/contract.ts';
import { confirmBrowserPageUnload } from './page-behaviour.ts';

test.each<[{ button: number; writesInAsk?: boolean; visible?: boolean }, string, string]>([
  [{ button: 1 }, 'stay', 'in it'],
  [{ button: 1, writesInAsk: true }, 'stay', 'elsewhere'],
  [{ button: 1, visible: false }, 'stay', 'elsewhere'],
  [{ button: 0 }, 'leave', 'in it'],
])('after %o the page is to %s, and who stays goes on %s', async (given, answer, place) => {
  const { button, writesInAsk = false, visible = true } = given;
  const view = {
    state: { title: 'Letter', visible },
    window: { state: { focused: true }, page: { call: async () => writesInAsk } },
    frames: [],
    on: () => () => {},
  };
  const message = vi.fn(async () => ({ button, checked: false }));
  const tab = { view, userVisible: true } as unknown as Tab;
  expect(await confirmBrowserPageUnload(tab, { dialogs: { message }, quitting: () => false })).toBe(answer);
  const [question] = message.mock.calls[0] as unknown as [MessageBoxOptions];
  expect(await question.goesOnIn).toBe(place === 'in it' ? view : undefined);
});
