// Follow-ups wait where they were typed. When several windows have some for one conversation, they are asked in the order
// in which they were typed, one after the other. Whoever asks without having to wait holds up the others, too: a window may
// hear of it only after its own user has asked.

/**
 * How long a window that waits leaves the first one to go on. That may be unable to: there the task may be
 * out of sight, and ask its user something.
 */
const PATIENCE_MS = 3_000;

interface Place {
  isFirst: boolean;
  isOverdue: boolean;
  patience: ReturnType<typeof setTimeout> | undefined;
  readonly goOn: () => void;
  readonly leave: () => void;
}

const places = new WeakMap<object, Place>();

/** The conversations in which this window is first. */
const firstIn = new Set<string>();

/**
 * Makes the browser ready to give locks. It begins a record on the disk when a page first asks for them. On a
 * full disk it would give none until it is started again, and lay a card of its own over the window.
 */
export function prepareLine(): void {
  if ('locks' in navigator) navigator.locks.query().catch(() => {});
}

const lineOf = (threadId: string) => `follow-ups of ${threadId}`;

function holdFirst(threadId: string, end: Promise<unknown>): void {
  firstIn.add(threadId);
  const leave = () => void firstIn.delete(threadId);
  end.then(leave, leave);
}

/**
 * Holds up the other windows until what `ask` gives has settled. `ask` learns whether one of them does so already: what
 * runs in this one it knows better.
 */
export async function askAlone(
  threadId: string,
  ask: (isTaken: boolean) => Promise<unknown>,
): Promise<unknown> {
  if (!('locks' in navigator) || firstIn.has(threadId)) return ask(false);
  return navigator.locks.request(lineOf(threadId), { ifAvailable: true }, async (place) => {
    const asked = ask(place === null && (await givesLocks()));
    if (place) holdFirst(threadId, asked);
    return asked;
  });
}

/** Whether the browser gives locks. Once the disk was full, it gives nobody one until it is started again. */
const givesLocks = (): Promise<boolean> =>
  navigator.locks.request(crypto.randomUUID(), { ifAvailable: true }, async (place) => place !== null);

/**
 * Puts a follow-up in the line of its task, across all windows: the browser grants a lock in the order in which they
 * have asked for it.
 */
export function joinLine(followUp: object, threadId: string, goOn: () => void): void {
  if (!('locks' in navigator)) return;
  const gone = new AbortController();
  const hasLeft = new Promise<void>((resolve) => {
    gone.signal.addEventListener('abort', () => resolve());
  });
  const place: Place = {
    isFirst: false,
    isOverdue: false,
    patience: undefined,
    goOn,
    leave: () => gone.abort(),
  };
  places.set(followUp, place);
  const comeFirst = () => {
    place.isFirst = true;
    holdFirst(threadId, hasLeft);
    // Until somebody has asked, there may be more to wait for than the line.
    if (place.patience) goOn();
    clearTimeout(place.patience);
    return hasLeft;
  };
  navigator.locks.request(lineOf(threadId), { signal: gone.signal }, comeFirst).catch((failure) => {
    if (!gone.signal.aborted) reportError(failure);
  });
}

/**
 * Whether it is a follow-up's turn, asked when no turn runs. After a no, `goOn` is called as soon as it is worth asking
 * again.
 */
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

/** Takes a follow-up out of the line, once it is answered or won't be asked. */
export function leaveLine(followUp: object): void {
  const place = places.get(followUp);
  places.delete(followUp);
  clearTimeout(place?.patience);
  place?.leave();
}
