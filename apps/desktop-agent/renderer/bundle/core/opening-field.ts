import type { RefObject } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';

/**
 * The field with which a page opens. It has the keyboard from the beginning, and whenever the page gets it back while
 * nothing else there is in use.
 */
export function useOpeningField(): RefObject<HTMLInputElement | null> {
  const field = useRef<HTMLInputElement>(null);
  useLayoutEffect(() => {
    const begin = () =>
      document.activeElement === document.body && field.current?.focus({ preventScroll: true });
    begin();
    // What is still hidden takes no focus.
    const appearance = new ResizeObserver(begin);
    if (field.current) appearance.observe(field.current);
    window.addEventListener('focus', begin);
    return () => {
      appearance.disconnect();
      window.removeEventListener('focus', begin);
    };
  }, []);
  return field;
}
