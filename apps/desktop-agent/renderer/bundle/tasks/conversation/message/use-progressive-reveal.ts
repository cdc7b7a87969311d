import { useEffect, useState } from 'preact/hooks';
import { prefersReducedMotion } from '../../../../page/utilities/reduced-motion.ts';

const SHOWN_AT_ONCE = 140;
const SMALLEST_STEP = 48;
const MOST_STEPS = 70;
const STEP_MS = 28;

/** A long answer unrolls quickly from its beginning, whole words at a time. */
export function useProgressiveReveal(text: string, isWanted: boolean) {
  const start = !isWanted || prefersReducedMotion() ? text.length : Math.min(SHOWN_AT_ONCE, text.length);
  const [reveal, setReveal] = useState({ text, start, shown: start });
  const isCurrent = reveal.text === text && reveal.start === start;
  const shown = isCurrent ? reveal.shown : start;
  const isRevealing = shown < text.length;

  useEffect(() => {
    if (start >= text.length) return;
    let length = start;
    const timer = setInterval(() => {
      length = nextLength(text, length);
      setReveal({ text, start, shown: length });
      if (length >= text.length) clearInterval(timer);
    }, STEP_MS);
    return () => clearInterval(timer);
  }, [text, start]);

  return { shownText: isRevealing ? text.slice(0, shown) : text, isRevealing };
}

export function nextLength(text: string, shown: number): number {
  const step = Math.max(SMALLEST_STEP, Math.ceil(text.length / MOST_STEPS));
  const next = shown + step;
  if (next >= text.length) return text.length;
  const space = text.indexOf(' ', next);
  return space < 0 ? next : space;
}
