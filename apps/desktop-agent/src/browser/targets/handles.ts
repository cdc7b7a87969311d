import type { ElementHandle, JSHandle, Page } from 'playwright-core';

import { pause } from '#common/schedule.ts';

/** How long one element may take to be found or read. */
export const ELEMENT_TIMEOUT_MS = 1000;
/**
 * How long a page may take to answer. It may be busy with a script of its own for a while; one that shows a
 * dialog doesn't answer at all.
 */
export const PAGE_ANSWERS_MS = 10_000;

/**
 * The element behind a snapshot reference, or null when the page says that it has none. One that is gone is never
 * replaced by a guess.
 */
export async function findElement(page: Page, reference: string): Promise<ElementHandle | null> {
  const finding = page
    .getByRef(reference)
    .elementHandles()
    .catch(() => []);
  const found = await Promise.race([finding, pause(PAGE_ANSWERS_MS)]);
  if (!found) void finding.then(releaseHandles);
  return found?.[0] ?? null;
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
