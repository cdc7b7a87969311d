import { setTimeout as sleep } from 'node:timers/promises';
import { KEYBOARD_IN_USE } from '#shared/browser/keyboard-in-use.ts';
import { createSequence } from '#shared/sequence.ts';
import { ignoreGone, shellError } from '../engine/errors.ts';
import type { PageSessions } from '../internals.ts';
import type { Frame, PageView, ShellWindow, Views } from '../types/index.ts';
import type { LentKeyboard } from '../views/stray-keys.ts';
import { focusedPart, hasListOpen, holdCaret, insertText, restoreCaret } from './caret.in-page.ts';

/**
 * The engine gives typed keys to the view that has the window's keyboard, whichever page they were meant for. What a
 * client types has to reach its own page, and must not take the keyboard from the person for longer than that. What
 * the person types in that moment is kept from the client's page and pressed again in their own.
 */
export interface Keyboard {
  /** Does the work while the view has the keyboard, and gives it back. `key` is the one that the work presses. */
  lend<Result>(view: PageView, work: () => Promise<Result>, key?: string): Promise<Result>;
  /**
   * Does the work when everything before it has been done: clients send a whole click at once. The keyboard may still be
   * on its way back: a press of the person's that came between a button's press and its release would undo the click.
   */
  inOrder<Result>(work: () => Promise<Result>): Promise<Result>;
  /** Puts text where the page's caret is, without the keyboard where that is possible. */
  insert(view: PageView, text: string, work: () => Promise<unknown>): Promise<unknown>;
}

interface Begun<Result> {
  readonly result: Promise<Result>;
}

/**
 * The longest that a page may keep a lent keyboard. A page that does not answer keeps the keyboard, and the
 * next step, no longer than this.
 */
const LENT_LIMIT_MS = 1_000;
/**
 * How long to wait for what the person types, and for the keyboard to be back. The next loan must not begin
 * among the person's keys, unless their own page hangs.
 */
const RETURN_LIMIT_MS = 3_000;
/**
 * How long a call may wait for its turn. After this the client may have given up, and nothing must be pressed
 * that it believes to have failed.
 */
const ANSWER_LIMIT_MS = 3_000;
const LOOK_AGAIN_MS = 50;
/** How long a page may take to tell of an open list. A page that is busy or just loading has no list open. */
const LIST_PATIENCE_MS = 300;
/** How often a key may fail to arrive. A key that never arrives must not be pressed for ever. */
const MOST_MISSES = 5;
/**
 * How long automation has to be idle before it gives the keyboard back. By then automation has typed all that
 * belongs together.
 */
const IDLE_MS = 300;

export function createKeyboard(
  views: Views,
  sessions: Pick<
    PageSessions,
    | 'awaitKey'
    | 'catchStrayKeys'
    | 'heir'
    | 'isBehindPanel'
    | 'leaveKeyboardTo'
    | 'leftView'
    | 'takeKeyboard'
    | 'untilTyped'
  >,
): Keyboard {
  const inTurn = createSequence();
  /** Settles when all that has come so far is done. */
  let done: Promise<unknown> = Promise.resolve();
  /** By window that the person is not in: who had its keyboard before automation came. */
  const unnoticed = new Map<ShellWindow, { readonly heir: PageView; timer?: NodeJS.Timeout }>();

  /** A step keeps the next one waiting until it has begun its work and that had its time; the work may take longer. */
  async function queue<Result>(step: (noteDone: () => void) => Promise<Begun<Result>>): Promise<Result> {
    const before = done;
    const { promise, resolve: noteDone } = Promise.withResolvers<void>();
    done = promise;
    const begun = inTurn(async () => {
      await before;
      return step(noteDone);
    });
    return (await begun.finally(noteDone)).result;
  }

  async function inOrder<Result>(work: () => Promise<Result>): Promise<Result> {
    const begun = done.then(() => begin(work));
    done = begun.catch(() => {});
    return (await begun).result;
  }

  const lend: Keyboard['lend'] = (view, work, key) => {
    const until = performance.now() + ANSWER_LIMIT_MS;
    return queue((noteDone) => {
      function press(): ReturnType<typeof work> {
        const result = work();
        // The engine keeps the order of what it is sent. Only a key may have to be pressed once more.
        if (!key) noteDone();
        return result;
      }
      return borrow(view, press, until, key);
    });
  };

  async function borrow<Result>(
    view: PageView,
    work: () => Promise<Result>,
    until: number,
    key?: string,
  ): Promise<Begun<Result>> {
    await untilAnswered(view, until);
    const heir = await sessions.heir(view);
    if (heir) return borrowUnnoticed(view, heir, work, key);
    await sessions.untilTyped(view, RETURN_LIMIT_MS);
    // What was typed has opened a dialog.
    if (sessions.isBehindPanel(view)) return borrow(view, work, until, key);
    const owner =
      views.all.find(({ window, state }) => window === view.window && state.focused) ??
      (await sessions.leftView(view));
    const hadKeyboard = view.state.focused;
    // The person may be closing the tab that has it.
    const lent = owner && owner !== view ? await takeFrom(owner, view, key).catch(ignoreGone) : undefined;
    try {
      for (let misses = 0; ; misses++) {
        await focusKeepingCaret(view, sessions);
        // The person was in this page, and has just gone on to another.
        if (hadKeyboard && !view.state.focused) return await borrow(view, work, until, key);
        const begun = await begin(work);
        if (misses === MOST_MISSES || !(await lent?.hasMissed())) return begun;
      }
    } finally {
      if (lent) await settledSoon(lent.giveBack(), RETURN_LIMIT_MS);
      // The person has gone to another window meanwhile.
      if (owner && (await sessions.heir(owner).catch(ignoreGone)))
        await sessions.leaveKeyboardTo(owner).catch(ignoreGone);
    }
  }

  /** Waits while the person has something open that is for their keys alone, or would close without the keyboard. */
  async function untilAnswered(view: PageView, until: number): Promise<void> {
    const holder = () =>
      views.all.find((other) => other !== view && other.window === view.window && other.state.focused);
    const choosing = new Set<string>();
    for (; ; await sleep(LOOK_AGAIN_MS)) {
      const person = holder();
      if (!sessions.isBehindPanel(view) && !(person && (await isChoosing(person, choosing)))) return;
      if (performance.now() > until) throw shellError('unavailable', KEYBOARD_IN_USE);
    }
  }

  /**
   * Lends the keyboard in a window that the person is not in. Nobody types in this window. Whoever comes back
   * finds the keyboard where they left it.
   */
  async function borrowUnnoticed<Result>(
    view: PageView,
    heir: PageView,
    work: () => Promise<Result>,
    key?: string,
  ): Promise<Begun<Result>> {
    const { window } = view;
    const loan = unnoticed.get(window) ?? { heir };
    unnoticed.set(window, loan);
    clearTimeout(loan.timer);
    try {
      await focusKeepingCaret(view, sessions);
      if (key) await sessions.awaitKey(view, key);
      return await begin(work);
    } finally {
      if (key) await sessions.awaitKey(view).catch(ignoreGone);
      // They may have come back in this moment.
      if (!(await sessions.heir(view).catch(ignoreGone))) await loan.heir.focus().catch(ignoreGone);
      loan.timer = setTimeout(() => {
        inTurn(() => {
          // Not before its turn: a key that is still ahead would take automation's view for the one that they left.
          unnoticed.delete(window);
          return sessions.leaveKeyboardTo(loan.heir);
        }).catch(() => {});
      }, IDLE_MS);
    }
  }

  async function takeFrom(
    person: PageView,
    view: PageView,
    key: string | null = null,
  ): Promise<LentKeyboard> {
    return sessions.catchStrayKeys(view, person, { key, kept: 0, until: Date.now() + 3 * LENT_LIMIT_MS });
  }

  function insert(view: PageView, text: string, work: () => Promise<unknown>): Promise<unknown> {
    return queue<unknown>(async () => {
      const frame = (await frameWithCaret(view)) ?? view;
      const { result: inserted } = await begin(() => frame.call(insertText, [text]));
      return { result: inserted.then((done) => (done ? undefined : lend(view, work))) };
    });
  }

  return Object.freeze({ lend, inOrder, insert });
}

async function begin<Result>(work: () => Promise<Result>): Promise<Begun<Result>> {
  const result = work();
  await settledSoon(result);
  return { result };
}

async function settledSoon(work: Promise<unknown>, limitMs = LENT_LIMIT_MS): Promise<void> {
  await Promise.race([work.catch(() => {}), sleep(limitMs, undefined, { ref: false })]);
}

/**
 * Whether the person has a list open in the page, which would close without the keyboard. `known` holds the frames that
 * have told of one: when a frame is too busy to answer, its list is still open.
 */
async function isChoosing({ frames }: PageView, known: Set<string>): Promise<boolean> {
  const ask = async (frame: Frame) => {
    const isOpen = await frame
      .call(hasListOpen, [], { timeoutMs: LIST_PATIENCE_MS })
      .catch(() => known.has(frame.id));
    if (isOpen) known.add(frame.id);
    else known.delete(frame.id);
  };
  await Promise.all(frames.map(ask));
  return frames.some(({ id }) => known.has(id));
}

/**
 * Gives the view the keyboard, and keeps the caret where it is. A view that gets the keyboard gives it to its
 * main frame, and the field in an embedded one loses the caret.
 */
async function focusKeepingCaret(
  view: PageView,
  sessions: Pick<PageSessions, 'takeKeyboard'>,
): Promise<void> {
  const frame = await frameWithCaret(view);
  // A busy frame does both later, in this order.
  if (frame) await settledSoon(frame.call(holdCaret, []));
  await sessions.takeKeyboard(view);
  if (frame) await settledSoon(frame.call(restoreCaret, []));
}

/** The embedded frame in which an element has the focus. */
async function frameWithCaret(view: PageView): Promise<Frame | undefined> {
  const embedded = view.frames.filter(({ parent }) => parent);
  const ask = (frame: Frame) => frame.call(focusedPart, [], { timeoutMs: LENT_LIMIT_MS }).catch(() => null);
  if (embedded.length === 0 || (await ask(view.mainFrame)) === 'element') return undefined;
  const parts = await Promise.all(embedded.map(ask));
  return embedded[parts.indexOf('element')];
}
