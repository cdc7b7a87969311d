import { setTimeout as sleep } from 'node:timers/promises';
import type { KeyboardLoan } from '../pages/keys.in-page.ts';
import { keyboardLoanProgram } from '../pages/page-program.ts';
import type { LiveView } from './live-view.ts';
import { hearTypedAhead, returnCaught, type StrayKey, type StrayPlace } from './typing-ahead.ts';

/** A frame that hangs must not hold up the input for the others. */
const LOAN_PATIENCE_MS = 500;

interface Catcher {
  readonly live: LiveView;
  readonly loan: KeyboardLoan;
  readonly strokes: StrayKey[];
}

/** What keeps the stray keys of a window while its keyboard is lent. */
const catchers = new WeakMap<LiveView['own'], Catcher>();

/** Gives what returns the keyboard to its owner, and with it the keys that went astray. */
export async function catchStrayKeys(
  live: LiveView,
  owner: LiveView,
  loan: KeyboardLoan,
): Promise<() => Promise<void>> {
  const catcher: Catcher = { live, loan, strokes: [] };
  catchers.set(live.own, catcher);
  const told = Promise.allSettled(live.frames.all.map((frame) => frame.evaluate(keyboardLoanProgram(loan))));
  await Promise.race([told, sleep(LOAN_PATIENCE_MS, undefined, { ref: false })]);
  return async () => {
    if (catchers.get(live.own) === catcher) catchers.delete(live.own);
    await returnCaught(live, owner, catcher.strokes);
  };
}

/** Takes in a key that came to a view, or to the frame page of its window, and was not meant for it. */
export function hearStrayKey(live: LiveView, stroke: StrayKey, at: StrayPlace): void {
  const catcher = catchers.get(live.own);
  if (!catcher || (at === 'view' && catcher.live !== live)) hearTypedAhead(live, stroke, at);
  // The frame page cannot tell automation's key from the person's, and that one must never reach the person's page.
  else if (at === 'view' || stroke.key !== catcher.loan.key) catcher.strokes.push(stroke);
}
