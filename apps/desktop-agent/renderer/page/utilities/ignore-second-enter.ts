const SECOND_PRESS_MS = 500;

/** Whoever answers with Enter and presses it twice would open the same question again, or send what they write. */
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
