import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import type { Tab } from '../../tabs/contract.ts';
import { createTabMoves } from './tab-moves.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.each([true, false])(
  'a page that is busy all the time is asked about if it was typed into: %s',
  async (typedInto) => {
    const message = vi.fn(async () => ({ button: 1 }));
    const moves = createTabMoves({ dialogs: { message } } as unknown as Parameters<typeof createTabMoves>[0]);
    const view = { frames: [{ call: () => new Promise(() => {}) }], state: { title: 'Busy' } };
    const tab = {
      view,
      typedInto,
      displayTitle: 'Busy',
      displayUrl: '',
      currentUrl: 'https://site.example/',
    };
    const mayReload = moves.mayReload(tab as unknown as Tab);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(await mayReload).toBe(!typedInto);
    expect(message).toHaveBeenCalledTimes(typedInto ? 1 : 0);
  },
);
