import type { RefObject } from 'preact';
import { useLayoutEffect } from 'preact/hooks';

/** Tells the page's styles how high a card is that lies over them, so that what is below can make room. */
export function useHeightOnPage(property: `--${string}`, card: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const element = card.current;
    if (!element) return;
    const { style } = element.ownerDocument.documentElement;
    const observer = new ResizeObserver(() => style.setProperty(property, `${element.offsetHeight}px`));
    observer.observe(element);
    return () => {
      observer.disconnect();
      style.removeProperty(property);
    };
  }, []);
}
