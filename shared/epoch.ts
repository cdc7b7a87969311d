export interface Epoch {
  /** Starts something newer and returns whether that is still the newest. */
  begin(): () => boolean;
  /** Starts nothing and returns whether nothing newer has begun since. */
  watch(): () => boolean;
}

/**
 * Lets work that waited find out whether something newer of its kind has begun meanwhile.
 *
 *     const isCurrent = epoch.begin();
 *     const page = await load(url);
 *     if (!isCurrent()) return;
 */
export function createEpoch(): Epoch {
  let current = 0;

  function begin(): () => boolean {
    current++;
    return watch();
  }

  function watch(): () => boolean {
    const seen = current;
    return () => seen === current;
  }

  return Object.freeze({ begin, watch });
}
