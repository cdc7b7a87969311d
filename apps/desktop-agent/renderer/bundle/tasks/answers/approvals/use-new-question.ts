import type { RefObject } from 'preact';
import { useLayoutEffect } from 'preact/hooks';
import { ignoreEarlyPresses } from '#shared/questions/early-presses.in-page.ts';
import { ignoreRepeatedPresses } from '#shared/questions/repeated-presses.in-page.ts';

/**
 * How long a new question takes no press. Nobody has read a review sooner. It may stand where the one before
 * was just approved.
 */
const READING_MS = 1000;

/**
 * For a question in a conversation: no press answers it that was meant for what was there before. Once it has stood
 * there for a moment it may scroll with its conversation, and be answered at once. But a second press on another answer,
 * which moved the conversation on, is not meant for the question that now lies there.
 */
export function useNewQuestion(question: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const element = question.current;
    if (!element) return undefined;
    const stopRepeated = ignoreRepeatedPresses(element);
    const stop = ignoreEarlyPresses(element, READING_MS);
    const watch = new MutationObserver(() => !element.hasAttribute('aria-disabled') && end());
    function end(): void {
      watch.disconnect();
      stop();
    }
    watch.observe(element, { attributeFilter: ['aria-disabled'] });
    return () => {
      end();
      stopRepeated();
    };
  }, []);
}
