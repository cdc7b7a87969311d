// Follow-ups wait where they were typed. When several windows have some for one conversation, they are asked in the order
// in which they were typed, one after the other.

/** Whoever is first may be unable to go on: there the task may be out of sight, and ask its user something. */
const PATIENCE_MS = 3_000;

interface Place {
  isFirst: boolean;
  isOverdue: boolean;
  patience: ReturnType<typeof setTimeout> | undefined;
  readonly goOn: () => void;
  readonly leave: () => void;
}

const places = new WeakMap<object, Place>();

/** The browser grants a lock to all windows in the order in which they have asked for it. */
export function joinLine(followUp: object, threadId: string, goOn: () => void): void {
  if (!('locks' in navigator)) return;
  const gone = new AbortController();
  const hasLeft = new Promise<void>((resolve) => {
    gone.signal.addEventListener('abort', () => resolve());
  });
  const place: Place = {
    ...{ isFirst: false, isOverdue: false, patience: undefined },
    ...{ goOn, leave: () => gone.abort() },
  };
  places.set(followUp, place);
  const comeFirst = () => {
    place.isFirst = true;
    // Until somebody has asked, there may be more to wait for than the line.
    if (place.patience) goOn();
    clearTimeout(place.patience);
    return hasLeft;
  };
  navigator.locks
    .request(`follow-ups of ${threadId}`, { signal: gone.signal }, comeFirst)
    .catch((failure) => {
      if (!gone.signal.aborted) reportError(failure);
    });
}

/** To be asked when no turn runs. After a no, `goOn` is called as soon as it is worth asking again. */
export function isNextInLine(followUp: object): boolean {
  const place = places.get(followUp);
  if (!place || place.isFirst || place.isOverdue) return true;
  place.patience ??= setTimeout(() => {
    place.patience = undefined;
    place.isOverdue = true;
    place.goOn();
    place.isOverdue = false;
  }, PATIENCE_MS);
  return false;
}

/** To be called once it is answered, or won't be asked. */
export function leaveLine(followUp: object): void {
  const place = places.get(followUp);
  places.delete(followUp);
  clearTimeout(place?.patience);
  place?.leave();
}
