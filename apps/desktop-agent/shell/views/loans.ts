import { setTimeout as sleep } from 'node:timers/promises';
import type { OwnWindow } from '../windows/window.ts';
import type { LiveView } from './live-view.ts';

/** The keyboard of a window while automation presses something in one of its views. */
export interface Loan {
  readonly to: LiveView;
  /** Who gets it back: where the person was, or has gone since. */
  owner: LiveView;
  /** Whoever is called now has to wait until the owner has what they typed. */
  state: 'lent' | 'ending' | 'returning';
  readonly isOver: Promise<void>;
  end(): void;
}

/** A page that hangs must not keep anybody from where they go. */
const PATIENCE_MS = 3_000;

const loans = new WeakMap<OwnWindow, Loan>();

export function beginLoan(to: LiveView, owner: LiveView): Loan {
  const { promise: isOver, resolve } = Promise.withResolvers<void>();
  function end(): void {
    if (loans.get(to.own) === loan) loans.delete(to.own);
    resolve();
  }
  const loan: Loan = { to, owner, state: 'lent', isOver, end };
  loans.set(to.own, loan);
  return loan;
}

export function isLentTo(live: LiveView): boolean {
  const loan = loans.get(live.own);
  return loan?.to === live && loan.state === 'lent';
}

/**
 * To be called with the view that the person goes to. A keyboard that is lent goes back there, and until that has happened
 * the view must not take it: it would bring automation's key along.
 */
export function claimKeyboard(live: LiveView): Promise<void> | undefined {
  const loan = loans.get(live.own);
  if (!loan || (loan.state === 'returning' && loan.owner === live)) return undefined;
  if (loan.state !== 'returning') loan.owner = live;
  return Promise.race([loan.isOver, sleep(PATIENCE_MS, undefined, { ref: false })]);
}

/**
 * Waits until the keyboard is back that is lent to the view, before its next document begins: between two documents the
 * engine drops all keys, and the next one would take the person's for its own.
 */
export async function untilKeyboardIsBack(live: LiveView): Promise<void> {
  const loan = loans.get(live.own);
  if (loan?.to === live) await Promise.race([loan.isOver, sleep(PATIENCE_MS, undefined, { ref: false })]);
}
