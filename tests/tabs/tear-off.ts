import type { Page } from 'playwright-core';
import { vi } from 'vitest';

import type { TestApplication } from '../fixture/application.ts';

/** Drags the tab to a point of its page, which may lie outside the window. */
export async function drag(page: Page, name: string | RegExp, to: { x: number; y: number }): Promise<void> {
  await page.getByRole('tab', { name }).evaluate((button, { x, y }) => {
    const dataTransfer = new DataTransfer();
    const start = button.getBoundingClientRect();
    const fire = (type: string, clientX: number, clientY: number) => {
      const onScreen = { screenX: screenX + clientX, screenY: screenY + outerHeight - innerHeight + clientY };
      button.dispatchEvent(
        new DragEvent(type, { bubbles: true, dataTransfer, clientX, clientY, ...onScreen }),
      );
    };
    fire('dragstart', start.x + 5, start.y + 5);
    for (const type of ['dragover', 'drop', 'dragend']) fire(type, x, y);
  }, to);
}

export function secondWindow(application: TestApplication) {
  return vi.waitFor(async () => {
    const [, window] = await application.windows();
    if (!window?.url.includes('tab-only')) throw new Error('There is no second window.');
    return window;
  });
}
