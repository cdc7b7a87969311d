/**
 * Keeps a question from being answered by presses that were meant for what was there before. It takes no click, key or
 * held key until it has been seen in one place for half a second, and nobody has pressed anything on it meanwhile;
 * `aria-disabled` says so for that long. Call it when the question is drawn; the result ends the watch. What has to be
 * read first takes at least `readingMs`. `interrupts`: it comes in the middle of a text, perhaps in a long pause. The rest
 * of that may land in a field of its own and must not answer it, nor may a space that would be the first key.
 *
 * Self-contained: the host and the shell also send it into pages as source text. A page whose whole view comes or moves
 * hears of it by an event `moved` on its window.
 */
export function ignoreEarlyPresses(question: HTMLElement, readingMs = 0, interrupts = false): () => void {
  const WAIT_MS = 500;
  /**
   * How long a question waits anew after an early press. Who presses again and again doesn't look at it yet.
   */
  const WAIT_AFTER_EARLY_MS = 1000;
  const LOOK_EVERY_MS = 100;
  const page = question.ownerDocument;
  const view = page.defaultView ?? window;
  const listening = new AbortController();
  /** Keys whose way down counted. */
  const keysDown = new Set<string>();
  let isPressed = false;
  /** Whether the person has pressed something in the question that counted, and is still there. */
  let isInUse = false;
  let place: DOMRect | undefined;
  let readyAt = Number.POSITIVE_INFINITY;
  let unreadUntil = 0;

  function wait(milliseconds = WAIT_MS): void {
    readyAt = Math.max(performance.now() + milliseconds, unreadUntil);
    question.setAttribute('aria-disabled', 'true');
  }

  function look(): void {
    const now = question.getBoundingClientRect();
    const isSeen = now.width > 0 && now.height > 0 && page.visibilityState === 'visible';
    const before = place;
    place = isSeen ? now : undefined;
    if (!before) unreadUntil = performance.now() + readingMs;
    const { activeElement } = question.getRootNode() as Document | ShadowRoot;
    isInUse &&= isSeen && question.contains(activeElement);
    if (!place) readyAt = Number.POSITIVE_INFINITY;
    else if (!before || hasMoved(before, place)) wait();
    else if (performance.now() >= readyAt) question.removeAttribute('aria-disabled');
  }

  /**
   * Whether a question has moved. One that grows moves its buttons, unless it grows with what is being
   * written there.
   */
  function hasMoved(from: DOMRect, to: DOMRect): boolean {
    const sides = isInUse ? (['x', 'y'] as const) : (['x', 'y', 'width', 'height'] as const);
    return sides.some((side) => Math.abs(from[side] - to[side]) >= 1);
  }

  /**
   * Whether a press comes too early to be meant for the question. Such a one makes it wait anew, and longer:
   * more of them may follow. Whoever presses Escape again and again wants the question gone.
   */
  function isEarly(event: Event): boolean {
    look();
    if (performance.now() >= readyAt) return false;
    const isEscape = event instanceof view.KeyboardEvent && event.key === 'Escape';
    if (place && !isEscape) wait(WAIT_AFTER_EARLY_MS);
    return true;
  }

  /** Whether a key only writes. In a field only a few could answer; everything else is text. */
  function onlyWrites(event: KeyboardEvent): boolean {
    const { key } = event;
    // From outside a shadow root all of it looks like one element.
    const [target] = event.composedPath();
    const isField =
      target instanceof view.HTMLElement &&
      (target.isContentEditable ||
        target.matches('textarea, input:not([type=checkbox], [type=radio], [type=button], [type=submit])'));
    return isField && key !== 'Enter' && key !== 'Escape';
  }

  /**
   * Whether somebody types on. Letters and corrections press nothing. Whoever types on, and so doesn't look here, would
   * answer with the next space, or with one that comes first after a pause. So would who has gone to the next field by
   * Tab; in a list that is in use a letter chooses.
   */
  function writesOn(event: Event): event is KeyboardEvent {
    if (!(event instanceof view.KeyboardEvent) || onlyWrites(event)) return false;
    const { key, ctrlKey, altKey, metaKey } = event;
    if (ctrlKey || altKey || metaKey) return false;
    if (key === ' ') return interrupts && !isInUse;
    const [target] = event.composedPath();
    // Whoever goes there from a field of the question may still hold its last letter.
    const isOnButton = event.type === 'keydown' && target instanceof view.HTMLButtonElement;
    return (isOnButton || !isInUse) && (key.length === 1 || /^(Dead|Process|Backspace|Delete)$/.test(key));
  }

  /** Whether a key does nothing by itself. Shift may just as well begin the next sentence of a letter. */
  const isModifier = (event: Event) =>
    event instanceof view.KeyboardEvent && /^(Shift|Control|Alt|AltGraph|Meta|CapsLock)$/.test(event.key);

  function counts(event: Event): boolean {
    if (event instanceof view.KeyboardEvent) {
      const { type, code, repeat } = event;
      if (onlyWrites(event)) return true;
      if (type === 'keydown' && !repeat && (isInUse || !isEarly(event))) keysDown.add(code);
      const isMeant = keysDown.has(code);
      if (type === 'keyup') keysDown.delete(code);
      return isMeant;
    }
    if (event.type === 'pointerdown') isPressed = !isEarly(event);
    // The click that a key makes has no press of the pointer before it.
    return isPressed || (event as MouseEvent).detail === 0;
  }

  function judge(event: Event): void {
    // What a script presses was not meant for anything else.
    if (!event.isTrusted || isModifier(event) || !event.composedPath().includes(question)) return;
    if (writesOn(event)) {
      isInUse = false;
      if (place) wait(WAIT_AFTER_EARLY_MS);
      // Of all that is written only a space would press a button.
      if (event.key !== ' ') return;
    } else if (counts(event)) {
      // Letters that come with the question may be the rest of a word that was begun before it.
      if (performance.now() >= readyAt) isInUse = true;
      else if (interrupts && place) wait();
      return;
    }
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  const presses = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'auxclick', 'dblclick'];
  for (const type of [...presses, 'keydown', 'keypress', 'keyup'])
    view.addEventListener(type, judge, { capture: true, signal: listening.signal });
  view.addEventListener('moved', () => place && wait(), { signal: listening.signal });
  question.setAttribute('aria-disabled', 'true');
  const timer = view.setInterval(look, LOOK_EVERY_MS);
  view.requestAnimationFrame(look);

  return () => {
    view.clearInterval(timer);
    listening.abort();
    question.removeAttribute('aria-disabled');
  };
}
