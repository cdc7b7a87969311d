import type { ElementHandle, JSHandle, Page } from 'playwright-core';

/** How long one element may take to be found or read. */
export const ELEMENT_TIMEOUT_MS = 1000;

/** The element behind a snapshot reference, or null. One that is gone is never replaced by a guess. */
export function findElement(page: Page, reference: string): Promise<ElementHandle | null> {
  return page
    .getByRef(reference)
    .elementHandle({ timeout: ELEMENT_TIMEOUT_MS })
    .catch(() => null);
}

/** Lets the page forget the objects. It isn't waited for: a page that shows a dialog answers only afterwards. */
export async function releaseHandles(handles: readonly (JSHandle | null)[]): Promise<void> {
  for (const handle of handles) handle?.dispose().catch(() => {});
}

/** Notices a pop-up or a dialog, after either of which nothing that was planned for the page holds. */
export function watchInterruptions(page: Page): { readonly interrupted: boolean; stop(): void } {
  const interrupt = () => {
    watch.interrupted = true;
  };
  const watch = {
    interrupted: false,
    stop: () => void page.off('popup', interrupt).off('dialog', interrupt),
  };
  page.on('popup', interrupt).on('dialog', interrupt);
  return watch;
}
