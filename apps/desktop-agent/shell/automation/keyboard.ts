import { setTimeout as sleep } from 'node:timers/promises';
import type { PageView, Views } from '../types/index.ts';

/**
 * The engine gives typed keys to the view that has the window's keyboard, whichever page they were meant for. What a
 * client types has to reach its own page, and must not take the keyboard from the person for longer than that.
 */
export interface Keyboard {
  /** Does the work while the view has the keyboard, and gives it back. */
  lend<Result>(view: PageView, work: () => Promise<Result>): Promise<Result>;
  /** Does the work when everything before it has been done: clients send a whole click at once. */
  inOrder<Result>(work: () => Promise<Result>): Promise<Result>;
  /** Puts text where the page's caret is, without the keyboard where that is possible. */
  insert(view: PageView, text: string, work: () => Promise<unknown>): Promise<unknown>;
}

/** Views tell a moment late that they have got or lost the keyboard. */
const SETTLED_MS = 150;

/** A page that does not answer keeps the keyboard no longer than this. */
const LENT_LIMIT_MS = 1_000;

export function createKeyboard(views: Views): Keyboard {
  let last: Promise<unknown> = Promise.resolve();
  let owner: PageView | undefined;
  let returnedAt = Number.NEGATIVE_INFINITY;

  function inOrder<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = last.then(work);
    last = last.then(() => settledSoon(result));
    return result;
  }

  const lend = <Result>(view: PageView, work: () => Promise<Result>) => inOrder(() => borrow(view, work));

  async function borrow<Result>(view: PageView, work: () => Promise<Result>): Promise<Result> {
    if (performance.now() - returnedAt > SETTLED_MS || owner?.window !== view.window)
      owner = views.all.find(({ window, state }) => window === view.window && state.focused);
    await view.focus();
    const result = work();
    await settledSoon(result);
    if (owner && owner !== view && !owner.state.closed) await owner.focus();
    returnedAt = performance.now();
    return result;
  }

  function insert(view: PageView, text: string, work: () => Promise<unknown>): Promise<unknown> {
    return inOrder(async () => {
      const inserted = await view.call(insertText, [text], { timeoutMs: LENT_LIMIT_MS });
      return inserted ? undefined : borrow(view, work);
    });
  }

  return Object.freeze({ lend, inOrder, insert });
}

async function settledSoon(work: Promise<unknown>): Promise<void> {
  await Promise.race([work.catch(() => {}), sleep(LENT_LIMIT_MS, undefined, { ref: false })]);
}

/** Runs in the page. False where another document has the caret. */
function insertText(text: string): boolean {
  let active = document.activeElement;
  while (active?.shadowRoot?.activeElement) active = active.shadowRoot.activeElement;
  if (!active || active.matches('iframe, frame, object, embed')) return false;
  return document.execCommand('insertText', false, text);
}
