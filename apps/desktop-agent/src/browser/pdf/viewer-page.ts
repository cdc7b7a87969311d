import type { Page } from 'playwright-core';

import { readBrowserContext } from '../safety/bounded-read.ts';

/**
 * The address of the engine's built-in PDF viewer. That is an extension, whose id differs from one engine to
 * the next.
 */
const VIEWER_FRAME = /^chrome-extension:\/\/[a-p]{32}\/(?:edge_pdf\/)?index\.html$/;

/** Reads from the viewer's internals which page is on screen. In one that has others this gives nothing. */
const MOST_VISIBLE_PAGE = `document.querySelector('pdf-viewer').viewport_.getMostVisiblePage()`;

/** The page that the built-in PDF viewer shows, counted from 1. Null when there is none or it cannot be asked. */
export async function visiblePdfViewerPage(page: Page): Promise<number | null> {
  const viewer = page.frames().find((frame) => VIEWER_FRAME.test(frame.url()));
  const ask = () => viewer?.evaluate<unknown>(MOST_VISIBLE_PAGE).catch(() => null);
  const index = await readBrowserContext(ask, { timeoutMs: 1500 });
  return typeof index === 'number' && Number.isInteger(index) && index >= 0 ? index + 1 : null;
}
