import type { PageLifetime } from '../../../contracts/core/page-lifetime.ts';

/**
 * Fits a composer anew when less or more text fits on a line: with the window, with what stands beside the field, and
 * with the writing button, which takes its room within the field.
 */
export function whenWidthChanges(
  field: HTMLElement | null,
  lifetime: PageLifetime,
  resize: () => void,
): void {
  if (!field) return;
  let width = 0;
  const observer = new ResizeObserver(([entry]) => {
    const next = entry?.contentRect.width ?? width;
    if (next === width) return;
    width = next;
    // Not at once: it may change the width again.
    requestAnimationFrame(resize);
  });
  lifetime.observe(observer, field);
}
