import { ignoreGone } from '../engine/errors.ts';
import type { Off } from '../types/index.ts';
import type { LiveView } from './live-view.ts';

/** For how many reasons each page believes that it has the keyboard. */
const reasons = new WeakMap<LiveView, number>();

/** Whether a page may only believe that it has the keyboard. */
export const isBelieving = (live: LiveView): boolean => (reasons.get(live) ?? 0) > 0;

/** Lets a page believe that it has the keyboard until what this gives is called. Where it hasn't, it tells of that then. */
export function believeInKeyboard(live: LiveView): { readonly begun: Promise<unknown>; readonly end: Off } {
  const change = (by: number) => {
    const before = reasons.get(live) ?? 0;
    reasons.set(live, before + by);
    const enabled = before + by > 0;
    if (enabled === before > 0) return Promise.resolve();
    return live.session.send('Emulation.setFocusEmulationEnabled', { enabled }).catch(ignoreGone);
  };
  let isOver = false;
  return {
    begun: change(1),
    end() {
      if (!isOver) void change(-1);
      isOver = true;
    },
  };
}

/** Lets a page in which automation works believe so. */
export function createPretence(live: LiveView): () => Promise<Off> {
  return async function pretendFocus() {
    live.pretenders++;
    const { begun, end } = believeInKeyboard(live);
    await begun;
    let isReleased = false;
    return function release() {
      if (isReleased) return;
      isReleased = true;
      // Where the person has left the page meanwhile, it tells of that now.
      live.pretenders--;
      end();
    };
  };
}
