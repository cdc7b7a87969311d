import type { KeyPress } from '../types/index.ts';

/**
 * Tells the person's wish to close a window from a Ctrl+W that no page could keep from the engine. The engine asks
 * the same question for both, so only what happened just before can tell them apart.
 */
export interface EscapedKeys {
  /** A page of the window has seen this key. */
  seen(press: KeyPress): void;
  /** For a moment no page sees the keys, as between two documents of a view. */
  unwatched(): void;
  /** What the engine asks now may come from such a key. */
  readonly suspected: boolean;
}

/**
 * How long a key stays suspected. Enough for a busy engine to act on a key. A click on the close button that
 * comes sooner has to be repeated.
 */
export const SUSPICION_MS = 1_000;

export function watchEscapedKeys(): EscapedKeys {
  let until = 0;
  const suspect = () => {
    until = performance.now() + SUSPICION_MS;
  };

  return Object.freeze({
    seen({ type, key, control }: KeyPress) {
      if (control || key === 'Control') suspect();
      // Alt+F4, for one.
      else if (type === 'keyDown') until = 0;
    },
    unwatched: suspect,
    get suspected() {
      return performance.now() < until;
    },
  });
}
