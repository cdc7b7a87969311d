import { setTimeout as sleep } from 'node:timers/promises';
import { ignoreGone } from '../engine/errors.ts';
import type { KeyboardLoan } from '../pages/keys.in-page.ts';
import type { PageReport } from '../pages/observer.in-page.ts';
import { keyboardLoanProgram, LOAN_IS_USED } from '../pages/page-program.ts';
import type { ShellWindow } from '../types/index.ts';
import type { LiveView } from './live-view.ts';
import { beginLoan, claimKeyboard, hasEndedSince, type Loan, notePress } from './loans.ts';
import { believeInKeyboard } from './pretence.ts';
import {
  followPress,
  hearTypedAhead,
  receiverOf,
  returnCaught,
  type StrayKey,
  type StrayPlace,
} from './typing-ahead.ts';

/** How long a frame may take to join a loan. A frame that hangs must not hold up the input for the others. */
const LOAN_PATIENCE_MS = 500;

/** A window's keyboard, while automation presses a key in one of its views and the person types in another. */
export interface LentKeyboard {
  /**
   * Whether automation's key has come to the frame page, which has the keyboard for an instant on its way, or to a page
   * in place of the document that it embeds.
   */
  hasMissed(): Promise<boolean>;
  /**
   * Gives the keyboard back to its owner, or to where they have gone meanwhile. There they get all keys that went astray
   * before any new one. Tells whether there were any.
   */
  giveBack(): Promise<boolean>;
}

interface Catcher {
  readonly loan: Loan;
  /** The one that automation presses, if any. */
  readonly key: string | null;
  readonly strokes: StrayKey[];
  /** The loan's key, where another page has heard it: automation's or the person's. */
  readonly sameKeys: StrayKey[];
}

/** How many panels each window has open. What is typed there is for them alone. */
const panels = new WeakMap<ShellWindow, number>();

/** Keeps the window's keyboard from automation until what it gives is called. */
export function keepKeyboard(window: ShellWindow): () => void {
  const change = (by: number) => void panels.set(window, (panels.get(window) ?? 0) + by);
  change(1);
  return () => change(-1);
}

export const isKeyboardKept = (window: ShellWindow): boolean => (panels.get(window) ?? 0) > 0;

/** What keeps the stray keys of a window while its keyboard is lent. */
const catchers = new WeakMap<LiveView['own'], Catcher>();

export async function catchStrayKeys(
  live: LiveView,
  owner: LiveView,
  terms: KeyboardLoan,
): Promise<LentKeyboard> {
  const loan = beginLoan(live, receiverOf(live.own) ?? owner);
  const catcher: Catcher = { loan, key: terms.key, strokes: [], sameKeys: [] };
  catchers.set(live.own, catcher);
  const told = Promise.allSettled([
    keepInField(loan),
    ...live.frames.all.map((frame) => frame.evaluate(keyboardLoanProgram(terms))),
  ]);
  await Promise.race([told, sleep(LOAN_PATIENCE_MS, undefined, { ref: false })]);
  return {
    async hasMissed() {
      // Its answer comes after all that it has told.
      await live.own.link.call(() => {}).catch(ignoreGone);
      const [first, ...others] = catcher.sameKeys.splice(0);
      if (!first) return false;
      const isMissed = !(await hasHadKey(live, !first.isOfLoan));
      if (!isMissed) catcher.strokes.push(first);
      // Automation presses it once more. The page that kept it, where the person has just clicked, lets go of it all the same.
      else if (first.stray && !first.isOfLoan) catcher.strokes.push({ ...first, key: 'Unidentified' });
      // The other one was the person's.
      catcher.strokes.push(...others);
      if (isMissed && first.isOfLoan) await live.returning;
      // The engine would leave it there.
      else if (isMissed) await live.own.link.command('focus', live.key, false).catch(ignoreGone);
      return isMissed;
    },
    async giveBack() {
      await returnCaught(loan, catcher.strokes).finally(() => {
        loan.leave?.();
        loan.end();
      });
      if (catchers.get(live.own) === catcher) catchers.delete(live.own);
      return catcher.strokes.length > 0;
    },
  };
}

/**
 * Lets the person's page believe that it keeps the keyboard. A field that is saved or closed when one leaves it would else
 * be that in the middle of a word. One that automation works in believes so already.
 */
function keepInField(loan: Loan): Promise<unknown> | undefined {
  const { owner, to } = loan;
  if (!to.own.window.state.focused || owner.pretenders > 0) return undefined;
  const { begun, end } = believeInKeyboard(owner);
  loan.leave = end;
  return begun;
}

/**
 * Has the keyboard follow a press of the mouse in its view, also where automation has just been lent it: the person has
 * come there, and would else be sent back to where they were.
 */
export function hearPress(
  live: LiveView,
  { pressedAt, isPersons }: Extract<PageReport, { kind: 'touched' }>,
): void {
  if (!isPersons) return;
  notePress(live);
  const lent = catchers.get(live.own);
  if (lent && lent.loan.state !== 'returning') void claimKeyboard(live);
  // Its page was slow to tell, and the keyboard has gone back to where they were before.
  else if (!lent && hasEndedSince(live, pressedAt)) live.view.focus().catch(ignoreGone);
  else followPress(live, pressedAt, lent !== undefined);
}

/**
 * Whether one of the view's documents has had the loan's key. One that says nothing may have had it, unless its page has
 * told that the key went astray: the person must never get that.
 */
async function hasHadKey({ frames }: LiveView, mayHaveHadIt: boolean): Promise<boolean> {
  const answers = frames.all.map((frame) =>
    frame.evaluate(LOAN_IS_USED, { timeoutMs: LOAN_PATIENCE_MS }).catch(() => mayHaveHadIt),
  );
  return (await Promise.all(answers)).includes(true);
}

/** Takes in a key that came to a view, or to the frame page of its window, and was not meant for it. */
export function hearStrayKey(live: LiveView, stroke: StrayKey, at: StrayPlace): void {
  const lent = catchers.get(live.own);
  const catcher = lent?.loan.state === 'lent' ? lent : undefined;
  // Whoever has pressed it does so again.
  if (stroke.isOfLoan) catcher?.sameKeys.unshift(stroke);
  else if (!catcher) hearTypedAhead(live, stroke, at);
  // Only the page that it is lent to can tell automation's key from the person's, and theirs must never have that one.
  else if (stroke.key === catcher.key && !(at === 'view' && catcher.loan.to === live))
    catcher.sameKeys.push(stroke);
  else if (at === 'view' && catcher.loan.to !== live) hearTypedAhead(live, stroke, at);
  else catcher.strokes.push(stroke);
}
