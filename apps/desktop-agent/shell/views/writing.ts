import { setTimeout as sleep } from 'node:timers/promises';
import type { ReportedKey } from '../pages/keys.in-page.ts';
import type { KeyPress, ShellWindow } from '../types/index.ts';

/** The pause that ends a word. Whoever types slowly presses a key about this often. */
const PAUSE_MS = 700;

/** When something was last written in each window. Any other key, and any click, ends the word. */
const wroteAt = new WeakMap<ShellWindow, number>();

/** When any key or button of the mouse was last pressed there. */
const pressedAt = new WeakMap<ShellWindow, number>();

/** The windows in which several letters follow each other. A single one may be a shortcut of the page. */
const isInWord = new WeakSet<ShellWindow>();

/** The windows in which the person has written something, however long ago, and may write on there. */
const isInText = new WeakSet<ShellWindow>();

/** How long a shortcut may take: as long as people take from Control to the key that goes with it. */
const SHORTCUT_MS = 500;

/** When Control or its like was pressed, while the key that goes with it has yet to come. */
const shortcutBegunAt = new WeakMap<ShellWindow, number>();

export function noteKey(
  window: ShellWindow,
  press: KeyPress & Pick<ReportedKey, 'isOfLoan' | 'isInText'>,
): void {
  const { type, key, control, alt, meta } = press;
  // Automation has borrowed the keyboard for it, and the person may be in the middle of a word elsewhere.
  if (type !== 'keyDown' || press.isOfLoan) return;
  pressedAt.set(window, performance.now());
  if (/^(Control|Alt|Meta)$/.test(key)) shortcutBegunAt.set(window, performance.now());
  else if (key !== 'Shift') shortcutBegunAt.delete(window);
  if (key.length === 1 && !(control || alt || meta)) {
    if (pauseEndsIn(window, wroteAt) > 0) isInWord.add(window);
    else isInWord.delete(window);
    wroteAt.set(window, performance.now());
    if (press.isInText) isInText.add(window);
  } else if (key !== 'Shift') wroteAt.delete(window);
  // What comes after these may have been asked for by them. After a correction one writes on.
  if (control || alt || meta || /^(Enter|Tab|Escape)$/.test(key)) isInText.delete(window);
}

export function noteClick(window: ShellWindow): void {
  pressedAt.set(window, performance.now());
  wroteAt.delete(window);
  isInText.delete(window);
  shortcutBegunAt.delete(window);
}

const pauseEndsIn = (window: ShellWindow, last: WeakMap<ShellWindow, number>) =>
  (last.get(window) ?? Number.NEGATIVE_INFINITY) + PAUSE_MS - performance.now();

/** Whether the person is in the middle of a text, so that nothing but they may take the keyboard elsewhere. */
export const isWriting = (window: ShellWindow): boolean =>
  isInWord.has(window) && pauseEndsIn(window, wroteAt) > 0;

/**
 * Waits until the person pauses in writing: a question that comes by itself must not take the keyboard in the middle of
 * a word. What a key or a click has asked for comes at once, but neither lets out what waits already: whoever goes on
 * to another field is about to write there. Gives whether it comes in the middle of a text, also after a long pause. The
 * next one doesn't, unless something is written before: whoever has answered this one is looking.
 */
export async function whenNobodyWrites(window: ShellWindow, signal?: AbortSignal): Promise<boolean> {
  const interrupts = isWriting(window);
  for (let last = wroteAt; ; last = pressedAt) {
    const restMs = pauseEndsIn(window, last);
    if (restMs <= 0 || signal?.aborted || window.state.closed) return isInText.delete(window) || interrupts;
    await sleep(Math.min(restMs, PAUSE_MS / 10));
  }
}

export function isPressingShortcut(window: ShellWindow): boolean {
  return performance.now() - (shortcutBegunAt.get(window) ?? Number.NEGATIVE_INFINITY) < SHORTCUT_MS;
}
