import type { RefObject } from 'preact';
import { useLayoutEffect } from 'preact/hooks';
import { ignoreEarlyPresses } from '#shared/questions/early-presses.in-page.ts';

/** For a question that appears unasked: it isn't answered by presses that were meant for what was there before. */
export function useEarlyPressesIgnored(question: RefObject<HTMLElement | null>, isShown = true): void {
  useLayoutEffect(() => {
    if (isShown && question.current) return ignoreEarlyPresses(question.current);
  }, [isShown]);
}
