import { setTimeout as sleep } from 'node:timers/promises';
import { ignoreGone } from '../engine/errors.ts';
import type { KeyboardLoan } from '../pages/keys.in-page.ts';
import { keyboardLoanProgram, LOAN_IS_USED } from '../pages/page-program.ts';
import type { ShellWindow } from '../types/index.ts';
import type { LiveView } from './live-view.ts';
import {
  followPress,
  hearTypedAhead,
  noteLoan,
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
   * Gives the keyboard back to its owner, who then gets all keys that went astray before any new one. Tells whether there
   * were any.
   */
  giveBack(): Promise<boolean>;
}

interface Catcher {
  readonly live: LiveView;
  readonly loan: KeyboardLoan;
  readonly strokes: StrayKey[];
  /** The loan's key, where the frame page has heard it: automation's or the person's. */
  readonly sameKeys: StrayKey[];
  isReturning?: boolean;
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
  loan: KeyboardLoan,
): Promise<LentKeyboard> {
  const catcher: Catcher = { live, loan, strokes: [], sameKeys: [] };
  catchers.set(live.own, catcher);
  noteLoan(live, loan.until);
  const told = Promise.allSettled(live.frames.all.map((frame) => frame.evaluate(keyboardLoanProgram(loan))));
  await Promise.race([told, sleep(LOAN_PATIENCE_MS, undefined, { ref: false })]);
  return {
    async hasMissed() {
      // Its answer comes after all that it has told.
      await live.own.link.call(() => {}).catch(ignoreGone);
      const [first, ...others] = catcher.sameKeys.splice(0);
      if (!first) return false;
      const isMissed = !(await hasHadKey(live, !first.isOfLoan));
      // The other one was the person's.
      catcher.strokes.push(...(isMissed ? others : [first, ...others]));
      if (isMissed && first.isOfLoan) await live.returning;
      // The engine would leave it there.
      else if (isMissed) await live.own.link.command('focus', live.key, false).catch(ignoreGone);
      return isMissed;
    },
    async giveBack() {
      catcher.isReturning = true;
      await returnCaught(live, owner, catcher.strokes);
      if (catchers.get(live.own) === catcher) catchers.delete(live.own);
      return catcher.strokes.length > 0;
    },
  };
}

/**
 * Has the keyboard follow a press of the mouse in its view, also where automation has just been lent it: the person has
 * come there, and would else be sent back to where they were.
 */
export function hearPress(live: LiveView, pressedAt: number): void {
  const lent = catchers.get(live.own);
  // Without a key it may be automation's own press.
  const isPersons = lent?.live === live && lent.loan.key !== null;
  if (isPersons && !lent.isReturning) lent.strokes.push({ key: '', pressedIn: live, pressedAt });
  else followPress(live, pressedAt, isPersons);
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
  const catcher = lent?.isReturning ? undefined : lent;
  // Whoever has pressed it does so again.
  if (stroke.isOfLoan) catcher?.sameKeys.unshift(stroke);
  else if (!catcher || (at === 'view' && catcher.live !== live)) hearTypedAhead(live, stroke, at);
  // The frame page cannot tell automation's key from the person's, and that one must never reach the person's page.
  else if (at !== 'view' && stroke.key === catcher.loan.key) catcher.sameKeys.push(stroke);
  else catcher.strokes.push(stroke);
}
