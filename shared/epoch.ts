export interface Epoch {
  /** Starts something newer and returns whether that is still the newest. */
  begin(): () => boolean;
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
    const mine = ++current;
    return () => mine === current;
  }

  return Object.freeze({ begin });
}
