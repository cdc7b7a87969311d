const SECOND_PRESS_MS = 500;

/**
 * Ignores the second of two presses of Enter. Whoever answers with one would open the same question again, or send what
 * they write.
 */
export function ignoreSecondEnter(element: HTMLElement): void {
  const typing = new AbortController();
  const signal = AbortSignal.any([typing.signal, AbortSignal.timeout(SECOND_PRESS_MS)]);
  const ignore = (event: KeyboardEvent) => {
    if (event.key !== 'Enter') return typing.abort();
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  element.addEventListener('keydown', ignore, { capture: true, signal });
}
