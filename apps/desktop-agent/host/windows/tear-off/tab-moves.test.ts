import { expect, test, vi } from 'vitest';

import type { Tab } from '../../tabs/contract.ts';
import { createTabMoves } from './tab-moves.ts';

test.each([true, false])(
  'a page that is busy all the time is asked about if it was typed into: %s',
  async (typedInto) => {
    const message = vi.fn(async () => ({ button: 1 }));
    const moves = createTabMoves({ dialogs: { message } } as unknown as Parameters<typeof createTabMoves>[0]);
    const call = async () => {
      throw Object.assign(new Error('The page did not answer in time.'), { code: 'timeout' });
    };
    const view = { frames: [{ call }], state: { title: 'Busy' }, objectsToLeaving: async () => false };
    const tab = {
      view,
      typedInto,
      userVisible: true,
      displayTitle: 'Busy',
      displayUrl: '',
      currentUrl: 'https://site.example/',
    };
    expect(await moves.mayReload(tab as unknown as Tab)).toBe(!typedInto);
    expect(message).toHaveBeenCalledTimes(typedInto ? 1 : 0);
  },
);
