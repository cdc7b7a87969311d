/**
 * Keeps a question that moves under the pointer from being answered by the second press of a row that was begun on what
 * lay there before: whoever presses twice means the first. The result ends the watch.
 *
 * Self-contained, as `ignoreEarlyPresses` is, which guards a question only until it has stood there for a moment.
 */
export function ignoreRepeatedPresses(question: HTMLElement): () => void {
  /** A press so soon after another, and so near to it, repeats it. */
  const SOON_MS = 1000;
  const NEAR = 8;
  const view = question.ownerDocument.defaultView ?? window;
  const listening = new AbortController();
  let last = { x: 0, y: 0, at: Number.NEGATIVE_INFINITY, isMeant: true };

  function isMeant({ clientX: x, clientY: y }: MouseEvent): boolean {
    const at = performance.now();
    const isRepeated = at - last.at < SOON_MS && Math.hypot(x - last.x, y - last.y) < NEAR;
    const { left, right, top, bottom } = question.getBoundingClientRect();
    const isHere = x >= left && x <= right && y >= top && y <= bottom;
    last = { x, y, at, isMeant: isRepeated ? last.isMeant : isHere };
    return last.isMeant;
  }

  function judge(event: MouseEvent): void {
    if (!event.isTrusted) return;
    // What a key or a screen reader presses has no press of the pointer before it.
    const counts = event.type === 'pointerdown' ? isMeant(event) : event.detail === 0 || last.isMeant;
    if (counts || !event.composedPath().includes(question)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  for (const type of ['pointerdown', 'mousedown', 'mouseup', 'click', 'dblclick'] as const)
    view.addEventListener(type, judge, { capture: true, signal: listening.signal });
  return () => listening.abort();
}
