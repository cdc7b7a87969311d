import { setTimeout as sleep } from 'node:timers/promises';
import type { KeyboardLoan } from '../pages/keys.in-page.ts';
import { keyboardLoanProgram } from '../pages/page-program.ts';
import type { KeyStroke } from '../types/index.ts';
import type { LiveView } from './live-view.ts';
import { hearTypedAhead, type StrayKey, type StrayPlace } from './typing-ahead.ts';

/** A frame that hangs must not hold up the input for the others. */
const LOAN_PATIENCE_MS = 500;

/** Who hears the stray keys of a window while its keyboard is lent. */
const catchers = new WeakMap<
  LiveView['own'],
  { live: LiveView; loan: KeyboardLoan; hear: (stroke: KeyStroke) => void }
>();

export async function catchStrayKeys(
  live: LiveView,
  loan: KeyboardLoan,
  hear: (stroke: KeyStroke) => void,
): Promise<() => Promise<void>> {
  async function tell(state: KeyboardLoan | null): Promise<void> {
    const told = Promise.allSettled(
      live.frames.all.map((frame) => frame.evaluate(keyboardLoanProgram(state))),
    );
    await Promise.race([told, sleep(LOAN_PATIENCE_MS, undefined, { ref: false })]);
  }
  const catcher = { live, loan, hear };
  catchers.set(live.own, catcher);
  await tell(loan);
  return async () => {
    await tell(null);
    if (catchers.get(live.own) === catcher) catchers.delete(live.own);
  };
}

/** A key came to a view, or to the frame page of its window, that it was not meant for. */
export function hearStrayKey(live: LiveView, stroke: StrayKey, at: StrayPlace): void {
  const catcher = catchers.get(live.own);
  if (!catcher || (at === 'view' && catcher.live !== live)) hearTypedAhead(live, stroke, at);
  // The frame page cannot tell automation's key from the person's, and that one must never reach the person's page.
  else if (at === 'view' || stroke.key !== catcher.loan.key) catcher.hear(stroke);
}
