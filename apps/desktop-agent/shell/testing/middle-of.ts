import { vi } from 'vitest';

import type { PageView } from '../types/index.ts';

/**
 * Where to click on an element. A page's scripts may speak before the page has the element, and a page takes clicks only
 * once it has been painted where it lies.
 */
export async function middleOf(view: PageView, selector: string): Promise<{ x: number; y: number }> {
  const find = () =>
    view.call(
      (selector) => {
        const place = document.querySelector(selector)?.getBoundingClientRect();
        return place && { x: place.x + place.width / 2, y: place.y + place.height / 2 };
      },
      [selector],
    );
  const middle = await vi.waitUntil(find);
  await view.capture();
  return middle;
}
