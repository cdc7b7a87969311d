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
  /** Ends the owner's belief that they still have the keyboard. */
  leave?: () => void;
  /** A click has taken the keyboard along, and automation's next key would come there. */
  isClickedAway?: boolean;
  readonly isOver: Promise<void>;
  end(): void;
}

/** How long whoever goes elsewhere waits for the end of a loan. A page that hangs must not keep them. */
const PATIENCE_MS = 3_000;

const loans = new WeakMap<OwnWindow, Loan>();
/** When the last one was over, by the clock that all pages share. */
const endedAt = new WeakMap<OwnWindow, number>();

/** Where the person has last pressed the mouse in each window. */
const pressedIn = new WeakMap<OwnWindow, LiveView>();

export const notePress = (live: LiveView): void => void pressedIn.set(live.own, live);

/** Whether the person has clicked out of the view. That another page tells late of the keyboard says nothing. */
export const isClickedOut = (live: LiveView): boolean => (pressedIn.get(live.own) ?? live) !== live;

export function beginLoan(to: LiveView, owner: LiveView): Loan {
  const { promise: isOver, resolve } = Promise.withResolvers<void>();
  // The view may move to another window meanwhile.
  const { own } = to;
  function end(): void {
    if (loans.get(own) === loan) loans.delete(own);
    endedAt.set(own, Date.now());
    resolve();
  }
  const loan: Loan = { to, owner, state: 'lent', isOver, end };
  loans.set(own, loan);
  return loan;
}

export function isLentTo(live: LiveView): boolean {
  const loan = loans.get(live.own);
  return loan?.to === live && loan.state === 'lent';
}

/** Whether the keyboard has come back from automation since then. */
export const hasEndedSince = ({ own }: LiveView, at: number): boolean => (endedAt.get(own) ?? 0) >= at;

/** Takes note that a view says it has the keyboard, and gives whether that is lent to another one. */
export function noteHolder(live: LiveView): boolean {
  const loan = loans.get(live.own);
  if (!loan || loan.to === live || loan.state !== 'lent') return false;
  loan.isClickedAway = true;
  return true;
}

/** Gives automation the keyboard that is lent to its view, also when the person clicks elsewhere in that moment. */
export async function takeLentKeyboard(live: LiveView): Promise<void> {
  const loan = loans.get(live.own);
  await live.takeKeyboard();
  while (loan?.isClickedAway) {
    loan.isClickedAway = false;
    await live.own.link.command('focus', live.key, false);
  }
}

/**
 * Has a keyboard that is lent go back to the view that the person goes to. Until that has happened the view must not
 * take it: it would bring automation's key along.
 */
export function claimKeyboard(live: LiveView): Promise<void> | undefined {
  const loan = loans.get(live.own);
  if (!loan || (loan.state === 'returning' && loan.owner === live)) return undefined;
  if (loan.state !== 'returning') {
    if (loan.owner !== live) loan.leave?.();
    loan.owner = live;
  }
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
